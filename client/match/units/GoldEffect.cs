/*
 * Turns a kill event, routed to the view of its owner, into a pooled coin effect, a tween that
 * moves it and a sound, and keeps no state between kills.
 */
using Velmora.Screen.Sound;
using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>When the local hero kills a unit, coins jump out of the dead unit and fly to the hero.</summary>
public sealed unsafe class GoldEffect : Component
{
    const float OffsetBehindUnit = .4f, FlightTime = .5f;

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<GoldEffect, EventKillEnemy>(e => e.Owner, (component, e) => component.OnKillEnemy(e.Enemy));

    void OnKillEnemy(EntityRef enemy)
    {
        if (!GameManager.IsLocalPlayer(View.Entity, true)) return;
        if (GameManager.GetEntityTransform(enemy) is not { } victim || View.Frame is not { } frame) return;
        var unit = frame.Find<CharacterData>(enemy);
        // Destroying a palace shows no coins, nor does a victim without character data in this
        // frame.
        if (unit == null || unit->Type == UnitType.Base) return;
        bool isMinion = unit->Type == UnitType.Minion;
        var start = victim.Ground + new Vector2(0, OffsetBehindUnit);
        var coins = PooledEntityViewUpdater.Instance!.ShowEffect("gold_burst", start, 0);
        if (isMinion) coins.LookScale *= .6f;
        // View.Ground is read anew at each step, so the coins reach the hero even if it walks on,
        // while their start stays fixed. With the delay they arrive after 0.15 + 0.5 = 0.65 s.
        App.Tweens.Run(coins, FlightTime, t => coins.Ground = Vector2.Lerp(start, View.Ground, t), Ease.In,
            delay: .15f);
        App.Sound.Play(isMinion ? "match/Coins" : "match/CoinsMany",
            position: View.World.ToSoundPosition(View.Ground), kind: SoundKind.Own);
    }
}
