using Velmora.Client.Heroes;

namespace Velmora.Client.Match;

/// <summary>Lets the player choose the set of heirlooms that the hero takes into the match.</summary>
/// <param name="pageOf">returns the current set</param>
/// <param name="use">changes the current set</param>
/// <param name="renamed">called when a set has been renamed</param>
sealed class InheritPageSelection(Func<int> pageOf, Action<int> use, Action renamed) : Panel("", "inheritPages")
{
    [Id] readonly ScrollList itemParent = null!, attributeItemParent = null!;

    InheritPageItems items = null!;

    protected override void OnCreate() => items = new(Widgets, itemParent, attributeItemParent, pageOf, use, renamed);

    public override void Open()
    {
        items.Show(UserManager.Instance.Heirlooms.inheritPageInfos.Count);
        base.Open();
    }
}
