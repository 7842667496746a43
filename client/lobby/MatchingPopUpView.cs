namespace Velmora.Client.Lobby;

/// <summary>
/// The lantern that shows how long a search has lasted, with buttons to cancel it or to return to the room. The menu
/// stays open around it.
/// </summary>
public sealed class MatchingPopUpView()
    : Panel("matching", "MatchingPopUpView", opens: static _ => { }, closes: static _ => { })
{
    const float ReadingTime = 3, LineHeight = 60;

    /// <summary>Each text slides by this share of the remaining distance in a frame, at this frame rate.</summary>
    const float SlideShare = .1f, FrameRate = 60;

    [Id] readonly Widget roomReturnBtn = null!, tipTxt_0 = null!, tipTxt_1 = null!;
    [Id] readonly Node ticker = null!;
    readonly Tips tips = new(Random.Shared);
    MatchingPopUp search = null!;
    Widget currentLabel = null!, nextLabel = null!;
    int currentTip, nextTip;

    /// <summary>Seconds until the next text slides in.</summary>
    float tipsCD;

    protected override void OnCreate()
    {
        search = MenuManager.Instance!.PopUp;
        Widgets.Find("MatchingPopUpView").Attach(new SearchIndicator());
        roomReturnBtn.Clicked += () => search.ShowTeamRoom();
    }

    protected override void OnShow()
    {
        tips.Restart();
        (currentLabel, nextLabel) = (tipTxt_0, tipTxt_1);
        nextTip = tips.Next();
        ShowCurrent();
    }

    string GetText(int line) => tips.GetText(line, MenuManager.Instance!.lobbyPlayerCount);

    /// <summary>Shows the current text, with the next one below it.</summary>
    void ShowCurrent()
    {
        tipsCD = ReadingTime;
        (currentTip, nextTip) = (nextTip, tips.Next());
        currentLabel.Visible = true;
        nextLabel.Visible = true;
        currentLabel.Text = GetText(currentTip);
        nextLabel.Text = GetText(nextTip);
        (currentLabel.Position, nextLabel.Position) = (currentLabel.Position with { Y = 0 },
            nextLabel.Position with { Y = LineHeight });
    }

    protected override void OnUpdate(float time)
    {
        if (!search.IsShown) return;
        if (currentTip == Tips.PlayerCountLine)
            currentLabel.Text = GetText(currentTip);           // the number of players changes
        roomReturnBtn.Visible = search.HasRoomReturn;
        ticker.Visible = GUIFeedbacksManager.Instance?.IsExistShowView() != true;
        if (!ticker.Visible) return;
        tipsCD -= time;
        if (tipsCD > 0) return;
        float nextLabelY = nextLabel.Position.Y * MathF.Pow(1 - SlideShare, time * FrameRate);
        currentLabel.Position = currentLabel.Position with { Y = nextLabelY - LineHeight };
        nextLabel.Position = nextLabel.Position with { Y = nextLabelY };
        if (nextLabelY > 1) return;
        (currentLabel, nextLabel) = (nextLabel, currentLabel);
        ShowCurrent();
    }
}
