/*
 * Answers the hit in SufferDamage with an object, unless the attacker's own buff or this hero's
 * list of recent targets still blocks it.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Sends a skill object at attackers, at the same attacker once every 3 seconds at most.</summary>
public unsafe partial struct InviolabilityPassive
{
    public readonly void Update(Frame frame, EntityRef owner, in PassiveAbility passive)
    {
        var target = passive.SufferDamage.Target;
        var attacker = frame.Find<CharacterData>(target);
        if (!passive.SufferDamage.IsEnabled || attacker == null || attacker->InviolabilityBuff.IsActive(frame)) return;
        var recentTargets = frame.Open(passive.InviolabilityTargetInfos);
        // PassiveAbility.Update removes entries from this list once they are more than 3 seconds
        // old, which lets the same attacker be targeted again.
        foreach (ref var info in recentTargets)
            if (info.Target == target) return;
        attacker->InviolabilityBuff.Start(frame, 3);
        recentTargets.Add(new() { FrameNumber = frame.Tick, Target = target });
        PassiveAbility.TryInstantiateProjectile(frame, owner, target, ProjectilePrototype);
    }
}
