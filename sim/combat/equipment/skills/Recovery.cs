using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals the owner constantly, and more if the owner is out of combat.</summary>
    [Spawns(2)]
    void Recovery()
    {
        timer.Reset();
        bool isCalm = Inventory.IsDisengageBattle(frame, owner);
        if (isCalm) Spawn(0, owner);
        if (Health >= MaxHealth) return;
        Fp healing = isCalm ? MaxHealth * Fp.FromRaw(1965) : (MaxHealth - Health) * (Fp)0.01 / 2;
        Spawn(1, owner, healing);
    }
}
