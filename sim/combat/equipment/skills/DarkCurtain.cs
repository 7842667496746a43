using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Prevents one lethal hit, and makes the owner invincible for a moment.</summary>
    [SpawnedObjects(1)]
    void DarkCurtain()
    {
        if (!unit.ResetFamousKnifeCD)
        {
            unit.IsImmuneFatalHurt = true;
            return;
        }
        Fp time = Inventory.IsRemoteHero(frame, owner) ? Fp.Half : 1;
        unit.MakeInvincible(time);
        cooldown.Reset();
        // The prevented hit isn't recorded, so there may be no attacker.
        SpawnAllFor(frame.Exists(HitTaken.Target) ? HitTaken.Target : owner, time);
    }
}
