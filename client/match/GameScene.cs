using Velmora.Client.Lobby;
using Velmora.Client.History;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The scene of a match: runs the simulation, draws the battlefield with all units, and carries the interface over it.
/// What belongs to the whole match hangs on "Canvas"; what belongs to one unit is a component of its <see cref="EntityView"/>.
/// </summary>
public sealed class GameScene(Session session) : Scene
{
    static readonly PerGame<Func<Scene>> next = new(static () => static () => throw new InvalidOperationException("nobody has said what follows a match"));

    /// <summary>What a match leads to: whoever opens the game says it once.</summary>
    public static Func<Scene> Next { get => next.Value; set => next.Value = value; }

    /// <summary>The battlefield, below all panels.</summary>
    public World World { get; private set; } = null!;

    /// <summary>The widgets of the match, as the table "hud" places them.</summary>
    public Node Canvas { get; private set; } = null!;

    protected override void OnCreate()
    {
        RunningMatches.Add(session);
        ReplayDataManager.Watch(session);
        World = Root.Add(new World { Grow = Vector2.One, Size = Stage.Design, Anchor = Vector2.Zero, Pivot = Vector2.Zero });
        World.Ground = new(World, App.Art);
        World.Add(new FogEffect { Size = Root.Size });
        World.Attach(new TopDownCameraController());
        World.Attach(new ForOfWar());
        World.Attach(new PooledEntityViewUpdater());
        World.Attach(new UnitSpacing());
        World.Attach(new UnitEvents());
        Canvas = Root.Add(App.Screens.Build("hud"));
        Canvas.Ids = ["Canvas", .. Canvas.Ids];
        // The table shows a sample fight; here is a real one.
        foreach (string sample in (string[])["world", "calm", "calmBars", "fight", "fightBars"]) Canvas.Seek(sample)?.Destroy();
        Canvas.Attach(new GameManager());
        MatchParts.AttachTo(this);
    }

    // Before all components: whatever they show is of this picture.
    protected override void OnUpdate(float time)
    {
        session.Update(time);
        if (session.Lost is not { } why || session.Verified.Global.Status == GamePlayStatus.Finished) return;      // what is over can be looked at
        Log.Warning("The match goes on without this player: " + why);
        GameLobby.Instance.Take(new IsOff(LobbyState.Match.WhyOver(why)));
        App.Scenes.Load(Next());
    }

    /// <summary>Who closes the window of his match hasn't left it; but what is over is kept, whichever way he goes.</summary>
    protected override void OnDestroy()
    {
        if (RunningMatches.Current == session && (session.Lost != null || session.Verified.Global.Status == GamePlayStatus.Finished))
            ReplayDataManager.ExportDialogReplayAndDB(session);
        if (GameLobby.Instance.State is LobbyState.Match) session.Expect();
        RunningMatches.Shutdown(session);
    }
}
