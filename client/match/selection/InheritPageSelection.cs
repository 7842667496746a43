using Velmora.Client.Heroes;

namespace Velmora.Client.Match;

/// <summary>Lets the player choose the set of heirlooms that the hero takes into the match.</summary>
/// <param name="getPage">returns the current set</param>
/// <param name="usePage">changes the current set</param>
/// <param name="onRenamed">called when a set has been renamed</param>
sealed class InheritPageSelection(Func<int> getPage, Action<int> usePage, Action onRenamed) : Panel("", "inheritPages")
{
    /// <summary>The list of sets, and the list of attributes that the current set improves.</summary>
    [Id] readonly ScrollList itemParent = null!, attributeItemParent = null!;

    InheritPageItems items = null!;

    protected override void OnCreate() =>
        items = new(Widgets, itemParent, attributeItemParent, getPage, usePage, onRenamed);

    public override void Open()
    {
        items.Show(UserManager.Instance.Heirlooms.inheritPageInfos.Count);
        base.Open();
    }
}
