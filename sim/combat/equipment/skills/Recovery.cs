using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals the owner constantly, and more if the owner is out of combat.</summary>
    [SpawnedObjects(2)]         // 0: look, 1: healing
    void Recovery()
    {
        cooldown.Reset();
        bool isCalm = Inventory.IsDisengageBattle(frame, owner);
        if (isCalm) Spawn(0, owner);
        if (Health >= MaxHealth) return;
        // 3 % of the maximum health, or 0.5 % of the missing health
        Fp healing = isCalm ? MaxHealth * Fp.FromRaw(1965) : (MaxHealth - Health) * (Fp)0.01 / 2;
        Spawn(1, owner, healing);
    }
}
