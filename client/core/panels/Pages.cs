namespace Velmora.Client.Core;

/// <summary>
/// Tabs that each show a page: <c>pages = new(Node, ["toggle0", "toggle1"], ["friends", "requests"], Fill)</c>.
/// Several tabs may show the same page.
/// </summary>
public sealed class Pages
{
    readonly Tabs tabs;
    readonly Node[] pages;
    readonly bool[] isFilled;
    readonly Action<int>? fill;

    /// <param name="buttons">IDs of the tabs</param>
    /// <param name="pages">for each tab, the ID of its page</param>
    /// <param name="fill">fills the page; called with the tab's index when the tab is first selected</param>
    public Pages(Node screen, string[] buttons, string[] pages, Action<int>? fill = null)
    {
        this.pages = [.. pages.Select(screen.Find)];
        this.fill = fill;
        isFilled = new bool[pages.Length];
        tabs = new([.. buttons.Select(screen.Find<Widget>)]);
        tabs.Changed += tab =>
        {
            GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
            Display(tab);
        };
    }

    public int SelectedTab => tabs.SelectedIndex;

    /// <summary>Raised with the index of the selected tab when its page is shown.</summary>
    public event Action<int>? Changed;

    /// <summary>Selects a tab without a sound, for example when a panel opens.</summary>
    public void Show(int tab)
    {
        tabs.Select(tab, silent: true);
        Display(tab);
    }

    void Display(int tab)
    {
        foreach (var node in pages) node.Visible = node == pages[tab];
        if (!isFilled[tab])
        {
            isFilled[tab] = true;
            fill?.Invoke(tab);
        }
        Changed?.Invoke(tab);
    }
}
