using Velmora.Client.Settings;
using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Opens the panels of a match, and updates panels that show its state.</summary>
public sealed partial class GameManager
{
    /// <summary>Seconds of play after which the panels appear.</summary>
    static readonly Fp PanelsStartTime = (Fp)0.2;

    /// <summary>
    /// Seconds that the panels take to slide in, and how far below their places the controls start, in canvas units.
    /// </summary>
    const float SlideTime = .35f, HiddenControlsOffset = 560;

    /// <summary>Panels that are hidden until play begins.</summary>
    List<Node> HideObjects = [];
    StatisticsView? statisticsView;
    SettingView? settingView;
    SurrenderView? surrenderView;
    RaiseView? raiseView;
    SignalView? signalView;
    bool isHideObjectsShown;                                // whether the panels in HideObjects have appeared

    /// <summary>Whether the match has ended and shows its result.</summary>
    public bool IsGameEnded;

    protected override void OnStart()
    {
        statisticsView = Node.GetComponent<StatisticsView>();
        settingView = Node.GetComponent<SettingView>();
        surrenderView = Node.GetComponent<SurrenderView>();
        raiseView = Node.GetComponent<RaiseView>();
        signalView = Node.GetComponent<SignalView>();
        HideObjects = Node.FindAll<Node>("HideObjects");
        foreach (var panel in HideObjects) panel.Visible = false;
        App.Prerenderer.PreparePanel(Node);
        Estoppel.Clear();
        SubscribeToEvents();
        signalView?.Init();
    }

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Verified is not { } frame) return;
        ref var global = ref frame.Global;
        int team = GetLocalEntityTeamID();
        ref readonly var vote = ref frame.Global.Vote(team);
        if (global.Status == GamePlayStatus.Game)
        {
            surrenderView?.ShowWaitingTime(SurrenderVotes.GetSecondsToNextVote(frame, team));
            statisticsView?.SetMiniHeroItemInfo();
        }
        if (vote.IsSurrender && !MatchSimulation.IsWatching && GetLocalPlayer() is { IsNone: false } localHero)
            surrenderView?.Show(frame, team, (int)frame.Get<PlayerData>(localHero).Index);
        else surrenderView?.Hide();
        if (global.Status != GamePlayStatus.Game) return;
        if (!isHideObjectsShown && global.GameTime > PanelsStartTime) ShowPanels(frame);
        if (global.GameTime > RuntimeConfig.RaiseUntil) raiseView?.Hide();
    }

    /// <summary>Shows or hides a panel. If the panel is missing, the error is logged and the match goes on.</summary>
    void Show(string widgetId, bool isShown) =>
        ErrorReporter.RunGuarded(widgetId, () => Scene.Root.Find(widgetId).Visible = isShown);

    void ShowPanels(Frame frame)
    {
        isHideObjectsShown = true;
        bool isWatching = MatchSimulation.IsWatching;
        statisticsView?.Init();
        settingView?.Init();
        Show("ObserverView", MatchSimulation.Mode == RunMode.Spectating);
        Show("PracticeSettingView", frame.Config.MatchModeType == MatchModeType.Practice && !isWatching);
        Show("SoloRuleView", frame.Config.MatchModeType == MatchModeType.Solo);
        if (MatchComponents.HasLessons) Show("noviceGuidanceView", true);
        if (frame.Config.MatchModeType == MatchModeType.LadderMatching && !isWatching) raiseView?.Offer();
        foreach (var panel in HideObjects)
        {
            panel.Visible = !isWatching || panel.Ids.Contains("SpectatingRevertHideObjects");
            // Spectators drag this invisible panel to move the camera.
            if (isWatching && panel.Ids.Contains("SpectatingZeroOpacityObjects")) panel.Alpha = 0;
        }
        SlideIn();
    }

    /// <summary>
    /// Slides each panel in from the nearest edge of the screen. All controls come from below, because the player may
    /// have moved them anywhere.
    /// </summary>
    void SlideIn()
    {
        var signalPanel = Scene.Root.Find("signalView");
        var edges = new EdgeSlider([.. HideObjects, .. signalPanel.Children]);
        App.Tweens.Run(this, SlideTime, t =>
        {
            edges.Shift(1 - t);
            foreach (var panel in HideObjects)
            {
                bool hasControls = panel.Grow == Vector2.One && panel != signalPanel;       // covers the whole screen
                if (hasControls) panel.Position.Y = HiddenControlsOffset * (1 - t);
            }
        }, Ease.Out);
    }
}
