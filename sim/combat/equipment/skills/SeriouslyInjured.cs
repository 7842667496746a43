using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Makes healing less effective for heroes that the owner hits.</summary>
    [SpawnedObjects(1)]
    void SeriouslyInjured()
    {
        if (HasHitHero) SpawnAllFor(Hit.Target, Hit.IsOrdinaryAttack ? 3 : (Fp)1.5);
    }
}
