using System.Diagnostics.CodeAnalysis;
using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>A hero's passive.</summary>
[Component(18)]
public partial struct PassiveAbility
{
    public ListOf<DamageInfo> CauseDamages;
    public bool Initialized;
    public ListOf<InviolabilityTargetInfo> InviolabilityTargetInfos;
    public MapOf<EntityRef, EntityRef> MarkEntities;
    public PassiveAbilityData Passive;
    public DamageInfo SufferDamage;
}

/// <summary>Which passive, with what it remembers.</summary>
[Union]
public partial struct PassiveAbilityData
{
    [UnscopedRef] public partial ref ReactiveArmorPassive ReactiveArmor { get; }
    [UnscopedRef] public partial ref ShooterTalentPassive ShooterTalent { get; }
    [UnscopedRef] public partial ref MoonBlessPassive MoonBless { get; }
    [UnscopedRef] public partial ref FirePouredOutPassive FirePouredOut { get; }
    [UnscopedRef] public partial ref GrowPassive Grow { get; }
    [UnscopedRef] public partial ref TidePowerPassive TidePower { get; }
    [UnscopedRef] public partial ref DoubleStrikePassive DoubleStrike { get; }
    [UnscopedRef] public partial ref BurningPassive Burning { get; }
    [UnscopedRef] public partial ref ShadowPowerPassive ShadowPower { get; }
    [UnscopedRef] public partial ref WindwardPassive Windward { get; }
    [UnscopedRef] public partial ref FantasyWingPassive FantasyWing { get; }
    [UnscopedRef] public partial ref InviolabilityPassive Inviolability { get; }
    [UnscopedRef] public partial ref PolarIcePassive PolarIce { get; }
    [UnscopedRef] public partial ref BodyOfHolyLightPassive BodyOfHolyLight { get; }
    [UnscopedRef] public partial ref DesolationPassive Desolation { get; }
}

[Record]
public partial struct ReactiveArmorPassive
{
    public Fp Layers;
    public Fp Time;
}

[Record]
public partial struct ShooterTalentPassive
{
    public Fp AttackSpeedAddition;
    public Fp PhysicsDamage;
}

[Record]
public partial struct MoonBlessPassive
{
    public Fp PhysicsDamagePercent;
}

[Record]
public partial struct FirePouredOutPassive
{
    public AssetRefEntityPrototype ProjectilePrototype;
    public Fp AttackNumber;
    public Fp AttackSpeedAddition;
}

[Record]
public partial struct GrowPassive
{
    public Fp Layers;
    public Fp MagicResistanceAddition;
    public Fp PhysicalAttackAddition;
    public Fp PhysicalResistanceAddition;
    public Fp ShapeAddition;
    public Fp SpeedAddition;
}

[Record]
public partial struct TidePowerPassive
{
    public bool StateActive;
    public AssetRefEntityPrototype ProjectilePrototype;
    public EntityRef Projectile;
    public Fp Cooldown;
    public Fp Time;
}

[Record]
public partial struct DoubleStrikePassive
{
    public AssetRefEntityPrototype ProjectilePrototype;
    public EntityRef Projectile;
    public Fp AttackNumber;
}

[Record]
public partial struct BurningPassive
{
    public MapOf<EntityRef, EntityRef> BurningProjectiles;
    public AssetRefEntityPrototype ProjectilePrototype;
}

[Record]
public partial struct ShadowPowerPassive;

[Record]
public partial struct WindwardPassive
{
    public bool IsRefreshImmediately;
    public Fp CalDistance;
    public FpVec2 LastPosition;
}

[Record]
public partial struct FantasyWingPassive
{
    public Fp OrdinaryAttackResistance;
}

[Record]
public partial struct InviolabilityPassive
{
    public AssetRefEntityPrototype ProjectilePrototype;
}

[Record]
public partial struct PolarIcePassive
{
    public AssetRefEntityPrototype ProjectilePrototype;
    public EntityRef Projectile;
}

[Record]
public partial struct BodyOfHolyLightPassive;

[Record]
public partial struct DesolationPassive
{
    public AssetRefEntityPrototype BloodReturningPrototype;
    public AssetRefEntityPrototype MarkPrototype;
    public AssetRefEntityPrototype ProjectilePrototype;
    public Fp AddPerLevel;
    public Fp Range;
    public Fp Timer;
    public Fp Value;
}

[Record]
public partial struct InviolabilityBuff
{
    public Fp ExistTime;
    public Fp Time;
}

[Record]
public partial struct InviolabilityTargetInfo
{
    public int FrameNumber;
    public EntityRef Target;
}
