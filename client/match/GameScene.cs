using Velmora.Client.Lobby;
using Velmora.Client.History;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The scene of a match. It runs the simulation, draws the battlefield, and shows the interface on top. Components of
/// the whole match are attached to "Canvas", components of a single unit to its <see cref="EntityView"/>.
/// </summary>
public sealed class GameScene(Session session) : Scene
{
    static readonly PerGame<Func<Scene>> createNextScene =
        new(static () => static () => throw new InvalidOperationException("GameScene.CreateNextScene isn't set"));

    /// <summary>Creates the scene that follows a match. Set once when the client starts.</summary>
    public static Func<Scene> CreateNextScene { get => createNextScene.Value; set => createNextScene.Value = value; }

    /// <summary>The battlefield, below all panels.</summary>
    public World World { get; private set; } = null!;

    /// <summary>The widgets of the match, from the table "hud".</summary>
    public Node Canvas { get; private set; } = null!;

    public override bool KeepsDisplayOn =>
        MatchSimulation.IsWatching && session.Verified.Global.Status < GamePlayStatus.Finished;

    protected override void OnCreate()
    {
        RunningMatches.Add(session);
        ReplayDataManager.CollectChecksums(session);
        World = Root.Add(new World
        {
            Grow = Vector2.One, Size = Stage.DesignSize, Anchor = Vector2.Zero, Pivot = Vector2.Zero,
        });
        World.Ground = new(World, App.Art);
        World.Add(new FogEffect { Size = Root.Size });
        World.Attach(new TopDownCameraController());
        World.Attach(new ForOfWar());
        World.Attach(new PooledEntityViewUpdater());
        World.Attach(new UnitSpacing());
        World.Attach(new UnitEvents());
        Canvas = Root.Add(App.Screens.Build("hud"));
        Canvas.Ids = ["Canvas", .. Canvas.Ids];
        // The table contains a sample fight for previews. World shows the real match instead.
        foreach (string sample in (string[])["world", "calm", "calmBars", "fight", "fightBars"])
            Canvas.FindOrNull(sample)?.Destroy();
        Canvas.Attach(new GameManager());
        MatchComponents.AttachTo(this);
    }

    /// <summary>
    /// Hides the controls when the match is over. The canvas stays, because it contains the announcements.
    /// </summary>
    public void HideControls()
    {
        foreach (var panel in Root.Children.Concat(Canvas.Children))
            if (panel != World && panel != Canvas) panel.Visible = false;
    }

    // Runs before all components, so that they show the state of this rendered frame.
    protected override void OnUpdate(float time)
    {
        session.Update(time);
        if (session.DisconnectReason is not { } reason) return;
        if (session.Verified.Global.Status == GamePlayStatus.Finished) return;      // the result stays on the screen
        Log.Warning("Can't rejoin the match, returning to the lobby: " + reason);
        var message = Cloud.Connectivity.BlockedPortAdvice ?? LobbyState.Match.GetEndMessage(reason);
        GameLobby.Instance.LeaveFailedMatch(message, isOver: reason != EnterMatch.JoinedOtherMatchMessage);
        App.Scenes.Load(CreateNextScene());
    }

    /// <summary>
    /// Saves a replay of a match that has finished or lost its connection. Reserves the player's seat in a running
    /// match, because closing the window doesn't leave the match.
    /// </summary>
    protected override void OnDestroy()
    {
        if (RunningMatches.Current == session
            && (session.DisconnectReason != null || session.Verified.Global.Status == GamePlayStatus.Finished))
            ReplayDataManager.ExportDialogReplayAndDB(session);
        if (GameLobby.Instance.State is LobbyState.Match) session.ReserveSeat();
        RunningMatches.Shutdown(session);
    }
}
