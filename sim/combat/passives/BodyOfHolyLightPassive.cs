using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Healing works better.</summary>
public partial struct BodyOfHolyLightPassive
{
    public readonly void Update(ref CharacterData unit) => unit.BaseStats.TreatmentEffectBonus.Modifier += (Fp)0.2;
}
