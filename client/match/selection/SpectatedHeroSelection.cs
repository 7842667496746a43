using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Shows spectators how long the players can choose their heroes, and lets the spectators leave.</summary>
sealed class SpectatedHeroSelection : Component
{
    Widget clock = null!;

    public static void AddTo(GameScene scene)
    {
        if (MatchSimulation.Mode != RunMode.Spectating) return;
        if (MatchSimulation.Verified is not { } frame || frame.Config.LobbyTime < 1) return;
        scene.Root.Add(scene.App.Screens.Build("choosing")).Attach(new SpectatedHeroSelection());
    }

    protected override void OnCreate()
    {
        clock = Node.Find<Widget>("choiceClock");
        Node.Find<Widget>("choiceLeave").Clicked += () => GameManager.StopWatching(App);
    }

    protected override void OnUpdate(float time)
    {
        // The countdown to the start of play replaces this panel.
        if (MatchSimulation.Verified is not { } frame || frame.Global.Status > GamePlayStatus.Lobby)
        {
            Node.Destroy();
            return;
        }
        int secondsLeft = Math.Max(0, (int)(frame.Config.LobbyTime - frame.Global.GameTime));
        clock.Text = frame.Global.Status == GamePlayStatus.Lobby ? $"{secondsLeft}" : "";
    }
}
