using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds speed, and even more if the owner is out of combat.</summary>
    void DivineAction()
    {
        Fp bonus = Fp.FromRaw(19880);                   // 0.3 units per second
        if (Inventory.IsDisengageBattle(frame, owner)) bonus += (Fp)0.6;
        Stats.Speed.Modifier += bonus;
        // When effects recalculate the speed, they keep this part of the modifier.
        Stats.Speed.PassiveModifier = Stats.Speed.Modifier;
    }
}
