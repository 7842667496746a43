using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds toughness: 35 % of the difference between the current toughness and 100 %.</summary>
    void Resistance()
    {
        ref var toughness = ref Stats.Toughness;
        toughness.Modifier = toughness.ModifiedValue <= 0 ? Fp.FromRaw(23155)
            : 1 - toughness.Value - Fp.FromRaw(42381) * (1 - toughness.ModifiedValue);
    }
}
