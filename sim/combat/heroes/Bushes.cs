/*
 * Entering a bush starts a cooldown of 0.5, and the trigger callback for a living hero inside
 * hides it once that cooldown is no longer positive. The callback also records the bush's entity
 * index, by which it recognizes enemies in the same bush. Finding one reveals both heroes.
 */
using Velmora.Engine;

namespace Velmora.Sim;

// Hides heroes in bushes. Only enemies in the same bush can see them.
public sealed unsafe partial class HeroMovementSystem : ISignalOnTriggerEnter2D, ISignalOnTrigger2D
{
    public void OnTriggerEnter2D(Frame frame, in TriggerInfo2D info)
    {
        if (frame.Has<Grass>(info.Entity) && frame.Has<PlayerData>(info.Other))
            frame.Get<CharacterData>(info.Other).Invisible.InvisibleCD = Fp.Half;
    }

    public void OnTrigger2D(Frame frame, in TriggerInfo2D info)
    {
        if (!frame.Has<Grass>(info.Entity) || !frame.Has<PlayerData>(info.Other)) return;
        ref var unit = ref frame.Get<CharacterData>(info.Other);
        if (unit.IsDead) return;   // a dead hero must not reveal the others in the bush
        ref var hiding = ref unit.Invisible;
        unit.InTheGrass = true;
        hiding.InvisibleColliderIndex = info.Entity.Index;
        // Must come before the loop, so that an enemy found there can undo it.
        if (hiding.InvisibleCD <= 0) hiding.IsInvisible = true;

        foreach (var other in frame.With<Transform2D, PlayerData, CharacterData, Abilities>().SkipCulled())
        {
            ref var enemy = ref frame.Get<CharacterData>(other);
            if (enemy.TeamID == unit.TeamID || !enemy.InTheGrass
                || enemy.Invisible.InvisibleColliderIndex != info.Entity.Index) continue;
            hiding.IsInvisible = false;
            // Restarts on each call that finds an enemy, so neither hero hides again while they
            // share the bush.
            hiding.InvisibleCD = 1;
            enemy.Invisible.IsInvisible = false;
            enemy.Invisible.InvisibleCD = 1;
        }
    }
}
