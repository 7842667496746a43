using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds toughness. It reduces what other sources of toughness have left over.</summary>
    void Resistance()
    {
        ref var toughness = ref Stats.Toughness;
        toughness.Modifier = toughness.ModifiedValue <= 0 ? Fp.FromRaw(23155)
            : 1 - toughness.Value - Fp.FromRaw(42381) * (1 - toughness.ModifiedValue);
    }
}
