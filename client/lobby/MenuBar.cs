/*
 * Wires up the secondary home screen buttons and spaces them evenly. OnCreate finds the nodes,
 * measures the spacing and attaches the click handlers; each press of "more" then toggles the bar
 * and calls Fit, which relies on those measurements.
 */
using Velmora.Client.Settings;

namespace Velmora.Client.Lobby;

/// <summary>The less important buttons of the home screen. The button "more" shows and hides them.</summary>
public sealed class MenuBar(Node home) : Component
{
    /// <summary>
    /// Names of child nodes of the bar, in the order in which Fit places them. The first two must
    /// be neighbours, as their distance gives the step.
    /// </summary>
    static readonly string[] buttons = ["rankings", "replays", "language", "news", "phrases", "help"];

    Node bar = null!;
    Widget moreButton = null!, newsButton = null!;
    float step, margin;

    protected override void OnCreate()
    {
        bar = home.Find("MenuBar");
        (moreButton, newsButton) = (home.Find<Widget>("moreBtn"), bar.Find<Widget>("news"));
        step = bar.Find(buttons[1]).Position.X - bar.Find(buttons[0]).Position.X;
        // Width beyond one step per button, measured before Fit first changes the size.
        margin = bar.Size.X - step * buttons.Length;
        moreButton.Clicked += () =>
        {
            bar.Visible = !bar.Visible;
            Fit();
        };
        bar.Find<Widget>("help").Clicked += OnClick;
        newsButton.Clicked += () => Scene.Root.GetComponent<NoticeView>()?.ShowNotice();
        var close = home.Find("notice").Find<Widget>("close");
        close.Clicked += () => Scene.Root.GetComponent<NoticeView>()?.ClosePopup();
        close.Attach(new KeyShortcut());
        bar.Find<Widget>("language").Clicked += () =>
            Scene.Root.GetComponentInChildren<LanguageView>()?.OnChangeActive();
    }

    protected override void OnUpdate(float time)
    {
        if (bar.Visible) KeyShortcut.Poll(moreButton, cover: newsButton);
    }

    /// <summary>Makes the bar as wide as its visible buttons.</summary>
    void Fit()
    {
        var visibleButtons = buttons.Select(bar.Find).Where(static button => button.Visible).ToArray();
        bar.Size.X = margin + step * visibleButtons.Length;
        // Centres the row on 0: three buttons get -step, 0 and step, two get -step/2 and step/2.
        // Dividing by 2f keeps that half.
        for (int i = 0; i < visibleButtons.Length; i++)
            visibleButtons[i].Position.X = step * (i - (visibleButtons.Length - 1) / 2f);
    }

    /// <summary>Tells the player that there is no help page yet.</summary>
    public void OnClick() => MenuManager.Instance?.MessagesUI?.AddMessage("敬请期待", "", MessageLevel.None);
}
