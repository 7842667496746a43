using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A hero's passive.</summary>
[Component(18)]
public partial struct PassiveAbility
{
    [State] public ListOf<DamageInfo> CauseDamages;
    [State] public bool Initialized;
    [State] public ListOf<InviolabilityTargetInfo> InviolabilityTargetInfos;
    [State] public MapOf<EntityRef, EntityRef> MarkEntities;

    /// <summary>Which one, with its numbers.</summary>
    public PassiveAbilityData Passive;

    [State] public DamageInfo SufferDamage;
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

[Record, State]
public partial struct ReactiveArmorPassive
{
    public Fp Layers;
    public Fp Time;
}

[Record]
public partial struct ShooterTalentPassive
{
    /// <summary>Added to the attack speed: 0.2 is 20 %.</summary>
    public Fp AttackSpeedAddition;

    /// <summary>Added to the attack; negative hurts more.</summary>
    public Fp PhysicsDamage;
}

[Record]
public partial struct MoonBlessPassive
{
    /// <summary>The share of his own attack that each hero near gains.</summary>
    public Fp PhysicsDamagePercent;
}

[Record]
public partial struct FirePouredOutPassive
{
    /// <summary>What the hero pours out.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public Fp AttackNumber;

    /// <summary>Added to the attack speed: 0.2 is 20 %.</summary>
    public Fp AttackSpeedAddition;
}

[Record]
public partial struct GrowPassive
{
    [State] public Fp Layers;

    /// <summary>Magic resistance for each hundred points of greatest health.</summary>
    public Fp MagicResistanceAddition;

    /// <summary>Attack for each hundred points of greatest health; negative hurts more.</summary>
    public Fp PhysicalAttackAddition;

    /// <summary>Physical resistance for each hundred points of greatest health.</summary>
    public Fp PhysicalResistanceAddition;

    /// <summary>How much larger he is drawn for each hundred points of greatest health.</summary>
    public Fp ShapeAddition;

    /// <summary>Speed for each hundred points of greatest health.</summary>
    public Fp SpeedAddition;
}

[Record]
public partial struct TidePowerPassive
{
    [State] public bool StateActive;

    /// <summary>Lies on the hero while he is charged.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Projectile;

    /// <summary>Seconds until he is charged for the first time.</summary>
    public Fp Cooldown;

    [State] public Fp Time;
}

[Record]
public partial struct DoubleStrikePassive
{
    /// <summary>Lies on the hero until he strikes twice.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Projectile;
    [State] public Fp AttackNumber;
}

[Record]
public partial struct BurningPassive
{
    [State] public MapOf<EntityRef, EntityRef> BurningProjectiles;

    /// <summary>The fire.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}

[Record]
public partial struct ShadowPowerPassive;

[Record, State]
public partial struct WindwardPassive
{
    public bool IsRefreshImmediately;
    public Fp CalDistance;
    public FpVec2 LastPosition;
}

[Record]
public partial struct FantasyWingPassive
{
    /// <summary>The share by which basic attacks hurt him less: 0.2 is 20 %.</summary>
    public Fp OrdinaryAttackResistance;
}

[Record]
public partial struct InviolabilityPassive
{
    /// <summary>The answer to the attacker.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}

[Record]
public partial struct PolarIcePassive
{
    /// <summary>What he has around him as long as he lives.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Projectile;
}

[Record]
public partial struct BodyOfHolyLightPassive;

[Record]
public partial struct DesolationPassive
{
    /// <summary>Heals him with each basic attack.</summary>
    public AssetRefEntityPrototype BloodReturningPrototype;

    /// <summary>Lies on a hero who stands alone.</summary>
    public AssetRefEntityPrototype MarkPrototype;

    /// <summary>The further blow against who stands alone.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>What each level adds to that blow; damage is negative.</summary>
    public Fp AddPerLevel;

    /// <summary>So near no friend may be to who stands alone.</summary>
    public Fp Range;

    [State] public Fp Timer;

    /// <summary>Damage of the further blow, negative.</summary>
    public Fp Value;
}

[Record, State]
public partial struct InviolabilityBuff
{
    public Fp ExistTime;
    public Fp Time;
}

[Record, State]
public partial struct InviolabilityTargetInfo
{
    public int FrameNumber;
    public EntityRef Target;
}
