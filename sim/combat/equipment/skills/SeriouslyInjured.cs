using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Reduces the healing of heroes hit.</summary>
    [Spawns(1)]
    void SeriouslyInjured()
    {
        if (HasHitHero) SpawnAllFor(Hit.Target, Hit.IsOrdinaryAttack ? 3 : (Fp)1.5);
    }
}
