using Velmora.Screen.Sound;
using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>When the local hero kills a unit, coins jump out of it and fly to the hero.</summary>
public sealed unsafe class GoldEffect : Component
{
    const float Behind = .4f, Flight = .5f;

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<GoldEffect, EventKillEnemy>(e => e.Owner, (component, e) => component.OnKillEnemy(e.Enemy));

    void OnKillEnemy(EntityRef enemy)
    {
        if (!GameManager.IsLocalPlayer(View.Entity, true) || GameManager.GetEntityTransform(enemy) is not { } victim)
            return;
        var unit = View.Frame == null ? null : View.Frame.Find<CharacterData>(enemy);
        if (unit == null || unit->Type == UnitType.Base) return;
        var from = victim.Ground + new Vector2(0, Behind);
        var coins = PooledEntityViewUpdater.Instance!.ShowEffect("gold_burst", from, 0);
        coins.LookScale *= unit->Type == UnitType.Minion ? .6f : 1;
        App.Tweens.Run(coins, Flight, t => coins.Ground = Vector2.Lerp(from, View.Ground, t), Ease.In, wait: .15f);
        App.Sound.Play(unit->Type == UnitType.Minion ? "match/Coins" : "match/CoinsMany",
            place: View.World.ToSoundPosition(View.Ground), kind: SoundKind.Own);
    }
}
