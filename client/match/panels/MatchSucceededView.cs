using Velmora.Client.Lobby;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Asks the players of a new match whether they are ready. It shows which players have confirmed, and the time that
/// is left to confirm.
/// </summary>
public sealed class MatchSucceededView()
    : Panel("ready", opens: static sounds => sounds.PlayEnterConfirmationSound(),
        closes: static sounds => sounds.PlayEnterGameRoomSound())
{
    /// <summary>Number of seconds at the end of the countdown that have a sound.</summary>
    const int LastSeconds = 12;
    const string AnonymousAvatar = "avatar/cat";
    const float WaitingAlpha = .47f;

    /// <summary>Seconds in which the players appear when the match knows them.</summary>
    const float EntranceTime = .25f;

    [Id] readonly ScrollList players = null!;
    [Id] readonly Node sides = null!;
    [Id] readonly Widget headline = null!, timeTxt = null!, readyTxt = null!, priceTxt = null!, confirmBtn = null!,
        refuseBtn = null!;
    ReadyCheck? check;
    int shownTime = -1, shownReadyCount = -1;
    float tempTime;                                     // seconds since the last sound of the countdown
    bool isAsking;

    /// <summary>Opens the panel if the match asks its players. Matches against bots alone don't.</summary>
    public static void OpenFor(GameScene scene)
    {
        if (MatchSimulation.IsWatching) return;
        if (MatchSimulation.Verified?.Global.Status == GamePlayStatus.ConfirmStartGame)
            GetOrCreate<MatchSucceededView>(scene).Open();
    }

    protected override void OnCreate()
    {
        if (MenuManager.Instance is { } menu && MatchSimulation.Session is { } session) check = new(menu, session);
        bool isLadder = MatchSimulation.ModeType == MatchModeType.LadderMatching;
        players.Count = check?.Seats.Length ?? 0;
        players.Bind = (row, i) =>
        {
            var seat = check!.Seats[i];
            var face = row.Find<Widget>("avatrImg");
            // The avatar of a bot is the name of a picture, that of a player is a URL.
            if (isLadder) face.Look = AnonymousAvatar;
            else if (seat.UserId == "" && seat.IsReady) face.Look = seat.Avatar;
            else face.ShowAvatar(seat.Avatar ?? "");
            face.Alpha = seat.IsReady ? 1 : WaitingAlpha;
            row.Find("ready").Visible = seat.IsReady;
        };
        confirmBtn.Clicked += OnConfirmStartGame;
        refuseBtn.Clicked += () => check?.Refuse();
        confirmBtn.Enabled = refuseBtn.Enabled = false;
    }

    protected override void OnShow()
    {
        isAsking = check is { IsActive: true };
        int minutes = (TapDataStorage.Instance.DeclineSuspensionSeconds + 59) / 60;
        priceTxt.Text = string.Format(MenuManager.Localization("不来的话，要等{0}分钟才能再匹配"), minutes);
    }

    void OnConfirmStartGame()
    {
        GUISoundManager.Instance?.PlayAcceptConfirmSound();
        check?.Confirm();
    }

    void ShowButton()
    {
        confirmBtn.Enabled = refuseBtn.Enabled = check!.CanConfirm;
        confirmBtn.Visible = check.HasPlayers;
        refuseBtn.Visible = priceTxt.Visible = check.CanConfirm;
        string state = check.IsConfirming ? "正在发送" : "同意";
        if (check.HasConfirmed) state = "已确定";
        confirmBtn.Text = MenuManager.Localization(state);
    }

    protected override void OnUpdate(float time)
    {
        if (check == null || check.IsOver) return;
        if (check.Update()) players.Refresh();
        if (check.IsOver)
        {
            GUISoundManager.Instance?.PlayKickedOutOfQueueSound();
            App.Scenes.Load(GameScene.CreateNextScene());
            return;
        }
        if (check.HasRefused && Cloud.Connectivity.IsMatchStalled)
        {
            GameManager.Leave(App);                         // the match counts the player as absent when the time is up
            return;
        }
        if (isAsking && !check.IsActive)
        {
            Close();
            return;
        }
        if (check.HasPlayers && !players.Visible) App.Tweens.Appear(players, EntranceTime);
        players.Visible = sides.Visible = check.HasPlayers;
        ShowButton();
        // These texts are outdated while the match has no connection.
        headline.Visible = timeTxt.Visible = !Cloud.Connectivity.IsMatchStalled;
        readyTxt.Visible = headline.Visible && check.HasPlayers;
        ShowReadyCount();
        int secondsLeft = Math.Max(0, (int)check.TimeLeft);
        ShowTime(secondsLeft);
        if (secondsLeft >= LastSeconds) return;
        tempTime += time;
        if (tempTime < 1) return;
        tempTime = 0;
        GUISoundManager.Instance?.PlayCountDownSound();
    }

    void ShowReadyCount()
    {
        if (check!.ReadyCount == shownReadyCount) return;
        shownReadyCount = check.ReadyCount;
        readyTxt.Text = $"{MenuManager.Localization("已就绪")}  {shownReadyCount}/{check.PlayerCount}";
    }

    void ShowTime(int seconds)
    {
        if (seconds == shownTime) return;
        shownTime = seconds;
        timeTxt.Text = Numbers.Format(seconds);
    }
}
