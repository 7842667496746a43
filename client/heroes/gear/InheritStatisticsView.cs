/*
 * Finds its widgets once in the constructor; each UpdateInfo then replaces the totals with those
 * of the given set, and the row callback reads them when the list refreshes.
 */
using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>The name of a set, and everything that it adds to the hero.</summary>
sealed class InheritStatisticsView
{
    [Id] readonly Widget nameTxt = null!, oneClickUnloadBtn = null!, oneClickUpgradeBtn = null!;
    [Id("levelTxt2")] readonly Widget levelTxt = null!;
    [Id] readonly ScrollList itemParent = null!;
    [Id] readonly Widget tips = null!;

    readonly Node view;
    List<AttributeInfo> totals = [];

    public InheritStatisticsView(Node view)
    {
        this.view = view;
        IdAttribute.Bind(this, view);
        itemParent.Bind = (row, i) => InheritAttributeItem.Show(row, totals[i]);
    }

    public bool Visible { set => view.Visible = value; }

    public void UpdateInfo(InheritPage page)
    {
        int level = HeirloomSets.GetInheritPageInfo(page.ids, out totals);
        (nameTxt.Text, levelTxt.Text) = (HeirloomSets.GetName(page), Numbers.FormatLevel(level));
        // The count must match the new totals before the refresh, because the rows index that
        // list.
        itemParent.Count = totals.Count;
        // At level 0 the hint shows and both buttons are off; from level 1 it is the reverse.
        tips.Visible = level == 0;
        tips.Text = InheritItem.EmptyHint;
        itemParent.Refresh();
        oneClickUnloadBtn.Enabled = oneClickUpgradeBtn.Enabled = level > 0;
    }
}
