/*
 * On each update, looks up the local team's palace in the verified frame and compares its
 * InjuredFrame with the value seen before; a change brings up a message and a minimap pin. It does
 * nothing while watching or outside GamePlayStatus.Game.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Warns the player when their palace is attacked, wherever their hero is.</summary>
public sealed class PalaceAlarm : Component
{
    const float PauseBetweenWarnings = 12;

    double nextWarningTime;
    ChangeDetector<int> lastHitTick;

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.IsWatching || MatchSimulation.Verified is not { } frame) return;
        if (frame.Global.Status != GamePlayStatus.Game) return;
        int team = GameManager.GetLocalEntityTeamID();
        foreach (var building in frame.With<TowerData, CharacterData, Transform2D>())
        {
            if (frame.Get<CharacterData>(building) is not { Type: UnitType.Base } palace || palace.TeamID != team)
                continue;
            // Read before the pause is checked, so a hit during the pause is used up: after a
            // warning at 100 and a hit at 105, 112 stays silent until another hit.
            bool isHit = lastHitTick.DetectChange(palace.InjuredFrame);
            if (!isHit || App.Time < nextWarningTime) continue;
            nextWarningTime = App.Time + PauseBetweenWarnings;
            Node.GetComponent<SignalView>()?.ShowQuickMessage("mark_palace", MenuManager.Localization("我方宫殿正被攻击"));
            var position = frame.Get<Transform2D>(building).Position;
            Node.Find("minimap").GetComponent<MinimapUI>()?.ShowPin("defendPin", position);
        }
    }
}
