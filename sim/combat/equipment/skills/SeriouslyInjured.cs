using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Wounded heroes heal badly.</summary>
    [Spawns(1)]
    void SeriouslyInjured()
    {
        if (HasHitHero) SpawnAllFor(Hit.Target, Hit.IsOrdinaryAttack ? 3 : (Fp)1.5);
    }
}
