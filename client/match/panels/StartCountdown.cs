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
    EntityView? heroPreview;
    int shownSeconds;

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
        if (heroPreview != null && !GameManager.GetLocalPlayer().IsNone) RemoveHeroPreview();
        panel.Visible = global.Status == GamePlayStatus.Prepare && !CharacterSelectionManager.HasHeroSelection(frame);
        if (global.Status >= GamePlayStatus.Game) return;
        ShowStart(frame);
        heroPreview?.ClipPlayer!.Update(time);
        int secondsLeft = LobbySystem.PrepareTime - (int)global.GameTime;
        if (!panel.Visible || secondsLeft == shownSeconds || secondsLeft <= 0) return;
        shownSeconds = secondsLeft;
        seconds.Text = Numbers.Format(secondsLeft);
        App.Tweens.Run(seconds, .35f, t => seconds.Scale = 1.6f - .6f * t, Ease.OutBack);
        GUISoundManager.Instance?.PlayCountDownSound();
        if (secondsLeft == 1) heroPreview?.ClipPlayer!.Play("cheers", loops: true);
    }

    /// <summary>
    /// Shows a picture of the hero where it will start. The match only creates heroes when play begins.
    /// </summary>
    void ShowHeroPreview(Frame frame, int slot, RuntimePlayer player)
    {
        if (HeroLooks.FindDrawing(player.HeroPrototype.Id) is not { } look) return;
        int seat = 0;
        for (int otherSlot = 0; otherSlot < slot; otherSlot++)
            if (frame.GetPlayerData(otherSlot) is { } teamMate && teamMate.TeamID == player.TeamID) seat++;
        var position = frame.LanePaths.GetHeroSpawnPoint(player.TeamID, seat);
        var view = world.Add(new EntityView(EntityRef.None, null)
        {
            ClipPlayer = new(App.PuppetFiles.Get("puppets/" + look)),
            Ground = new(position.X.ToFloat(), position.Y.ToFloat()), FaceRight = player.TeamID == 0,
        });
        App.Tweens.Run(view, EntityView.ArrivalTime, t => view.ArrivedShare = t, Ease.OutBack);
        heroPreview = view;
    }

    /// <summary>Removes the picture when the hero has appeared.</summary>
    void RemoveHeroPreview()
    {
        heroPreview!.Destroy();
        heroPreview = null;
    }

    /// <summary>
    /// Shows where the hero will start: moves the camera, mirrors the map for the second team, and adds a picture of
    /// the hero.
    /// </summary>
    void ShowStart(Frame frame)
    {
        if (MatchSimulation.Session!.LocalSlots is not [var slot, ..]) return;
        if (frame.GetPlayerData(slot) is not { TeamID: var team } player) return;
        if (heroPreview == null && panel.Visible) ShowHeroPreview(frame, slot, player);
        world.IsMirrored = team == 1;
        ForOfWar.Instance!.teamID = team;
        var start = frame.LanePaths.GetHeroSpawnPoint(team, 0);
        world.Center = new Vector2(start.X.ToFloat(), start.Y.ToFloat()) + TopDownCameraController.Instance!.BaseOffset;
    }
}
