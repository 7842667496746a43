namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Slows attackers, each of them once every 3 seconds at most.</summary>
    [Spawns(1)]
    void ColdIron()
    {
        var attacker = frame.Find<CharacterData>(Taken.Target);
        if (!Taken.IsEnabled || attacker == null || attacker->ColdIron.IsOpen(frame)) return;
        var answered = frame.Open(inventory.ColdIronTargetInfos);
        foreach (ref var info in answered)
            if (info.Target == Taken.Target) return;
        attacker->ColdIron.Open(frame, 3);
        answered.Add(new() { FrameNumber = frame.Tick, Target = Taken.Target });
        SpawnAll(Taken.Target);
    }
}
