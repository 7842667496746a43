namespace Velmora.Client.Lobby;

/// <summary>
/// The lantern that shows how long a search has lasted, with buttons to cancel it or to return to the room. The menu
/// stays open around it.
/// </summary>
public sealed class MatchingPopUpView()
    : Panel("matching", "MatchingPopUpView", opens: static _ => { }, closes: static _ => { })
{
    const float ReadingTime = 3, LineHeight = 60, Share = .1f, FrameRate = 60;

    [Id] readonly Widget roomReturnBtn = null!, tipTxt_0 = null!, tipTxt_1 = null!;
    [Id] readonly Node ticker = null!;
    readonly Tips tips = new(Random.Shared);
    MatchingPopUp search = null!;
    Widget shown = null!, coming = null!;
    int tip, next;
    float tipsCD;

    protected override void OnCreate()
    {
        search = MenuManager.Instance!.PopUp;
        Widgets.Find("MatchingPopUpView").Attach(new SearchIndicator());
        roomReturnBtn.Clicked += () => search.ToRoom();
    }

    protected override void OnShow()
    {
        tips.Begin();
        (shown, coming) = (tipTxt_0, tipTxt_1);
        next = tips.Next();
        ShowCurrent();
    }

    string GetText(int line) => tips.GetText(line, MenuManager.Instance!.lobbyPlayerCount);

    /// <summary>Shows the current text, with the next one below it.</summary>
    void ShowCurrent()
    {
        tipsCD = ReadingTime;
        (tip, next) = (next, tips.Next());
        shown.Visible = true;
        coming.Visible = true;
        shown.Text = GetText(tip);
        coming.Text = GetText(next);
        (shown.Position, coming.Position) = (shown.Position with { Y = 0 }, coming.Position with { Y = LineHeight });
    }

    protected override void OnUpdate(float time)
    {
        if (!search.IsShown) return;
        if (tip == Tips.Lobby) shown.Text = GetText(tip);           // the number of players changes
        roomReturnBtn.Visible = search.HasRoomReturn;
        ticker.Visible = GUIFeedbacksManager.Instance?.IsExistShowView() != true;
        if (!ticker.Visible || (tipsCD -= time) > 0) return;
        float left = coming.Position.Y * MathF.Pow(1 - Share, time * FrameRate);
        shown.Position = shown.Position with { Y = left - LineHeight };
        coming.Position = coming.Position with { Y = left };
        if (left > 1) return;
        (shown, coming) = (coming, shown);
        ShowCurrent();
    }
}
