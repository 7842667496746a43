using Velmora.Client.Heroes;

namespace Velmora.Client.Match;

/// <summary>Which of the player's sets of heirlooms goes into the match with the chosen hero.</summary>
/// <param name="pageOf">the set that he wears now</param>
/// <param name="use">he wears another one from now on</param>
/// <param name="renamed">a set is called otherwise now</param>
sealed class InheritPageSelection(Func<int> pageOf, Action<int> use, Action renamed) : Panel("", "inheritPages")
{
    [Id] readonly ScrollList itemParent = null!, attributeItemParent = null!;

    InheritPageItems items = null!;

    protected override void OnCreate() => items = new(Widgets, itemParent, attributeItemParent, pageOf, use, renamed);

    public override void Open()
    {
        items.Show(UserManager.Instance.Gear.inheritPageInfos.Count);
        base.Open();
    }
}
