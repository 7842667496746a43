using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Increases all healing that the hero receives by 20 %.</summary>
public partial struct BodyOfHolyLightPassive
{
    public readonly void Update(ref CharacterData unit) => unit.BaseStats.TreatmentEffectBonus.Modifier += (Fp)0.2;
}
