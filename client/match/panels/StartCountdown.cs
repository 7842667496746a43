using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The countdown before play begins. It shows where the team starts, with a picture of the local player's hero.
/// </summary>
public sealed class StartCountdown(World world) : Component
{
    Node panel = null!;
    Widget seconds = null!;
    EntityView? cat;
    int shown;

    protected override void OnCreate()
    {
        panel = Node.Find("prepare");
        seconds = panel.Find<Widget>("prepareCD");
        if (MatchSimulation.ModeType == MatchModeType.Solo)
            panel.Find<Widget>("goalTxt").Text = Node.Find<Widget>("soloTxt").Text;
    }

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Verified is not { } frame) return;
        ref var global = ref frame.Global;
        if (cat != null && !GameManager.GetLocalPlayer().IsNone) RemoveHeroPreview();
        panel.Visible = global.Status == GamePlayStatus.Prepare && !CharacterSelectionManager.IsIn(frame);
        if (global.Status >= GamePlayStatus.Game) return;
        MoveCameraToStart(frame);
        cat?.ClipPlayer!.Update(time);
        int left = LobbySystem.PrepareTime - (int)global.GameTime;
        if (!panel.Visible || left == shown || left <= 0) return;
        seconds.Text = Numbers.Format(shown = left);
        App.Tweens.Run(seconds, .35f, t => seconds.Scale = 1.6f - .6f * t, Ease.OutBack);
        GUISoundManager.Instance?.PlayCountDownSound();
        if (left == 1) cat?.ClipPlayer!.Play("cheers", loops: true);
    }

    /// <summary>
    /// Shows a picture of the hero where it will start. The match only creates heroes when play begins.
    /// </summary>
    void ShowHeroPreview(Frame frame, int slot, RuntimePlayer player)
    {
        if (HeroLooks.FindDrawing(player.HeroPrototype.Id) is not { } look) return;
        int seat = 0;
        for (int other = 0; other < slot; other++)
            if (frame.GetPlayerData(other) is { } teamMate && teamMate.TeamID == player.TeamID) seat++;
        var place = frame.LanePaths.GetHeroSpawnPoint(player.TeamID, seat);
        var view = cat = world.Add(new EntityView(EntityRef.None, null)
            { ClipPlayer = new(App.PuppetFiles.Get("puppets/" + look)),
                Ground = new(place.X.ToFloat(), place.Y.ToFloat()),
                FaceRight = player.TeamID == 0 });
        App.Tweens.Run(view, EntityView.ArrivalTime, t => view.Arrived = t, Ease.OutBack);
    }

    /// <summary>Removes the picture when the hero has appeared.</summary>
    void RemoveHeroPreview()
    {
        cat!.Destroy();
        cat = null;
    }

    void MoveCameraToStart(Frame frame)
    {
        if (MatchSimulation.Session!.LocalSlots is not [var own, ..]
            || frame.GetPlayerData(own) is not { TeamID: var team } player) return;
        if (cat == null && panel.Visible) ShowHeroPreview(frame, own, player);
        world.IsMirrored = team == 1;
        ForOfWar.Instance!.teamID = team;
        var start = frame.LanePaths.GetHeroSpawnPoint(team, 0);
        world.Center = new Vector2(start.X.ToFloat(), start.Y.ToFloat()) + TopDownCameraController.Instance!.BaseOffset;
    }
}
