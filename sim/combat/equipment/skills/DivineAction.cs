using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds speed, and even more if the owner is out of combat.</summary>
    void DivineAction()
    {
        Stats.Speed.Modifier += ThirtyPercent;
        if (Inventory.IsDisengageBattle(frame, owner)) Stats.Speed.Modifier += (Fp)0.6;
        Stats.Speed.PassiveModifier = Stats.Speed.Modifier;
    }
}
