using Velmora.Screen.Motion;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The seconds before the heroes come: the own start is already there to see.</summary>
public sealed class StartCountdown(World world) : Component
{
    Node panel = null!;
    Widget seconds = null!;
    int shown;

    protected override void OnCreate()
    {
        panel = Node.Find("prepare");
        seconds = panel.Find<Widget>("prepareCD");
    }

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Verified is not { } frame) return;
        ref var global = ref frame.Global;
        panel.Visible = global.Status == GamePlayStatus.Prepare && !CharacterSelectionManager.IsIn(frame);
        if (global.Status >= GamePlayStatus.Game) return;
        LookAtStart(frame);
        int left = LobbySystem.PrepareTime - (int)global.GameTime;
        if (!panel.Visible || left == shown || left <= 0) return;
        seconds.Text = Numbers.Of(shown = left);
        App.Tweens.Run(seconds, .35f, t => seconds.Scale = 1.6f - .6f * t, Ease.OutBack);
        GUISoundManager.Instance?.PlayCountDownSound();
    }

    void LookAtStart(Simulation.Frame frame)
    {
        if (MatchSimulation.Session!.LocalSlots is not [var own, ..] || frame.GetPlayerData(own) is not { TeamID: var team }) return;
        world.IsMirrored = team == 1;
        ForOfWar.Instance!.teamID = team;
        var start = frame.LanePaths.GetHeroSpawnPoint(team, 0);
        world.Center = new Vector2(start.X.ToFloat(), start.Y.ToFloat()) + TopDownCameraController.Instance!.BaseOffset;
    }
}
