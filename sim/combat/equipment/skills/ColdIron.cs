/*
 * Slows whoever hits the owner, behind two locks of 3 seconds: one on the attacker, which other
 * owners' skills also check, and one in this inventory's own list.
 */
namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Slows attackers, each of them once every 3 seconds at most.</summary>
    [SpawnedObjects(1)]
    void ColdIron()
    {
        var attacker = frame.Find<CharacterData>(HitTaken.Target);
        if (!HitTaken.IsEnabled || attacker == null || attacker->ColdIron.IsActive(frame)) return;
        var slowedAttackers = frame.Open(inventory.ColdIronTargetInfos);
        foreach (ref var info in slowedAttackers)
            if (info.Target == HitTaken.Target) return;
        attacker->ColdIron.Start(frame, 3);
        // ForgetHits compares this tick to drop the entry, which lets the attacker be slowed
        // again.
        slowedAttackers.Add(new() { FrameNumber = frame.Tick, Target = HitTaken.Target });
        SpawnAll(HitTaken.Target);
    }
}
