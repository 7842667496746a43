using Velmora.Client.Lobby;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Hero selection before a match. Players have thirty seconds to choose a hero, and five more for the
/// skin and heirlooms. The match decides when the selection begins and ends.
/// </summary>
public sealed partial class CharacterSelectionManager() : Panel("picker", closes: static _ => { })
{
    /// <summary>
    /// Seconds at the end in which players can only change skin and heirlooms, and how many of them have a sound.
    /// </summary>
    const int AdjustmentTime = 5, CountdownSoundTime = 4;

    /// <summary>
    /// Seconds of play until the selection closes; and seconds from the end of the ready check until the player leaves
    /// a match that hasn't begun.
    /// </summary>
    const float CloseDelay = .2f, AbortDelay = 1;

    /// <summary>
    /// Distance of the connection banner from the upper edge of the window, in canvas units. It replaces the clock.
    /// </summary>
    const float ClockHeight = 44;
    const string AdjustmentHint = "最后调整";

    /// <summary>
    /// Position and size of messages, relative to the middle of the lower edge. Elsewhere they would hide heirlooms or
    /// the golden button.
    /// </summary>
    static readonly (Vector2 At, float Zoom) messageArea = (new(143, -104), .72f);

    [Id] readonly Widget TimeLeft = null!, HintTitle = null!;

    /// <summary>Covers the battlefield until play begins.</summary>
    Node garden = null!;
    Session session = null!;
    PlayerRecords records = null!;
    string hint = "";
    int shownSeconds = -1;
    bool mustChooseSoon;                                    // whether the player's time to choose is almost over
    float tempTime;                                         // seconds since the last sound of the countdown
    bool hasBegun, isLeaving;

    static MenuManager? Menu => MenuManager.Instance;

    int Slot => session.LocalSlots[0];

    /// <summary>
    /// Returns whether the match has a hero selection for this player. There is none for spectators, in the tutorial,
    /// or if all players have chosen their heroes before the match.
    /// </summary>
    public static bool HasHeroSelection(Frame frame) =>
        !MatchSimulation.IsWatching && frame.Config.LobbyTime >= 1
            && frame.Config.MatchModeType != MatchModeType.NoviceGuidance;

    public static void AddTo(GameScene scene)
    {
        if (MatchSimulation.Verified is { Global.Status: < GamePlayStatus.Game } frame && HasHeroSelection(frame))
            AddTo(scene, new CharacterSelectionManager(), scene.Root.Add(new Node()));
        SpectatedHeroSelection.AddTo(scene);
    }

    protected override void OnCreate()
    {
        session = MatchSimulation.Session!;
        garden = App.Screens.BuildPart("picker", "garden");
        int canvasIndex = Scene.Root.Children.TakeWhile(child => child != ((GameScene)Scene).Canvas).Count();
        Scene.Root.Insert(canvasIndex + 1, garden);     // directly in front of the interface, but behind the panels
        records = Menu?.Records ?? new(session, App.Preferences);
        if (Menu?.Records == null) records.SendProfile();
        if (Menu is { } menu) menu.ChoseHeroEvent = ChoseHero;
        session.TickVerified += ShowMessages;
        CreateHeroList(session.Verified.Config.MatchModeType);
        CreateSeats();
        CreateSkinSelection();
        CreateHeirloomSelection();
    }

    protected override void OnDestroy()
    {
        if (Menu is { } menu) menu.ChoseHeroEvent = null;
        session.TickVerified -= ShowMessages;
    }

    protected override void OnUpdate(float time)
    {
        var frame = session.Verified;
        ref var global = ref frame.Global;
        switch (global.Status)
        {
            case GamePlayStatus.ConfirmStartGame: LeaveAbortedMatch(frame); break;
            case GamePlayStatus.Lobby or GamePlayStatus.Prepare: UpdateSelection(frame, time); break;
            case GamePlayStatus.Game when global.GameTime > (Fp)CloseDelay: SelfDisable(); break;
            case GamePlayStatus.Finished when !isLeaving:
                isLeaving = true;
                GameLobby.Instance.Leave(null);
                break;
        }
    }

    void UpdateSelection(Frame frame, float time)
    {
        if (!hasBegun)
        {
            if (session.IsFastForwarding) return;
            Begin(frame);
        }
        GetHeroSelectionIndexs(frame);
        ref var global = ref frame.Global;
        bool endsSoon = global.Status == GamePlayStatus.Lobby && global.GameTime >= frame.Config.LobbyTime - 1;
        if (endsSoon && !global.isBanPick && !frame.Config.IsClone) HelpSelectionHero();
        UpdateTime(frame, time);
        ShowSendingState();
    }

    /// <summary>Leaves a match that hasn't begun in time because a player wasn't ready.</summary>
    void LeaveAbortedMatch(Frame frame)
    {
        if (isLeaving || frame.Global.GameTime < frame.Config.ConfirmTime + (Fp)AbortDelay) return;
        isLeaving = true;
        GameManager.Leave(App);
    }

    void Begin(Frame frame)
    {
        hasBegun = true;
        // Drawing all heroes takes a moment. Without an animation, the previous screen stays until they are there.
        OpenAtOnce();
        GUISoundManager.Instance?.PlayEnterHeroRoomSound();
        MessagesUI.AddTo(Scene).Move(messageArea);
        ArrangeSeats(frame.Global.isBanPick);
        if (Scene.Root.GetComponent<ConnectionBanner>() is { } band) band.Top = ClockHeight;
        // A player who reconnects keeps their hero.
        if (frame.GetPlayerData(Slot) is { HeroIndex: >= 0 and var hero }) ChoseHero(hero, isLock: true);
    }

    void UpdateTime(Frame frame, float time)
    {
        ref var global = ref frame.Global;
        tryTxt.Visible = showsFreeHeroHint
            && MessagesUI.AddTo(Scene).Toasts.Count == 0;          // toasts appear in the same place
        bool isAdjusting = global.Status == GamePlayStatus.Prepare;
        TimeLeft.Visible = HintTitle.Visible = !Cloud.Connectivity.IsMatchStalled;      // outdated without a connection
        bool mustWait = isLock || isBanPickMatch && !isBanPick;
        string hintKey = mustWait ? "等待其他玩家选择英雄" : "选择您的英雄";
        ShowHint(isAdjusting ? AdjustmentHint : hintKey);
        CloseLateOffer(frame);
        // The last countdown is rounded up, so that it ends with 1.
        int secondsLeft = isAdjusting ? Math.Min(AdjustmentTime, (int)(AdjustmentTime + 1 - global.GameTime))
            : Math.Max(0, (int)(frame.Config.LobbyTime - global.GameTime));
        if (secondsLeft != shownSeconds)
        {
            shownSeconds = secondsLeft;
            // Moves the clock to the front, so that no dialog hides it.
            Scene.Root.Add(TimeLeft);
            if (isAdjusting) ShowNames(frame);
            TimeLeft.Text = global.isBanPick && !isAdjusting ? "" : secondsLeft.ToString("00");
            if (secondsLeft <= AdjustmentTime) App.Tweens.Run(TimeLeft, .3f, t => TimeLeft.Scale = 1.35f - .35f * t);
        }
        if (!isAdjusting || secondsLeft > CountdownSoundTime) return;
        tempTime += time;
        if (tempTime < 1) return;
        tempTime = 0;
        GUISoundManager.Instance?.PlayCountDown3SSound();
    }

    /// <summary>
    /// Closes an offer to buy a hero before the player's time to choose is over, because the player would get a random
    /// hero while they decide. In ladder matches, each turn has its own time.
    /// </summary>
    void CloseLateOffer(Frame frame)
    {
        ref var global = ref frame.Global;
        bool isChoosing = global.Status == GamePlayStatus.Lobby && (!isBanPickMatch || isBanPick);
        Fp timeLeft = isBanPickMatch ? global.BanPickTime : frame.Config.LobbyTime - global.GameTime;
        bool wasLate = mustChooseSoon;
        mustChooseSoon = isChoosing && timeLeft < AdjustmentTime + 1;
        if (mustChooseSoon && !wasLate) HideOffer();
    }

    void ShowHint(string hintKey)
    {
        if (hint == hintKey) return;
        hint = hintKey;
        HintTitle.Text = MenuManager.Localization(hintKey);
        if (hintKey == AdjustmentHint) GUISoundManager.Instance?.PlayFinalAdjustmentSound();
    }

    /// <summary>Removes the selection, because play has begun.</summary>
    void SelfDisable()
    {
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.MUSIC_STOP), this);
        if (Scene.Root.GetComponent<ConnectionBanner>() is { } band) band.Top = ConnectionBanner.DefaultTop;
        HideOffer();
        Panel.HideQuestions(Scene);
        MessagesUI.AddTo(Scene).Move(null);
        garden.Destroy();
        TimeLeft.Destroy();
        Widgets.Destroy();
        Node.Destroy();
    }
}
