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

    /// <summary>Type of the passive, with its settings.</summary>
    public PassiveAbilityData Passive;

    [State] public DamageInfo SufferDamage;
}

/// <summary>The types of passives, with their settings and state.</summary>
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
    /// <summary>Added to the attack speed. 0.2: 20 %.</summary>
    public Fp AttackSpeedAddition;

    /// <summary>Added to the physical attack. Negative: -10 adds 10.</summary>
    public Fp PhysicsDamage;
}

[Record]
public partial struct MoonBlessPassive
{
    /// <summary>Share of its own attack that each hero nearby gains.</summary>
    public Fp PhysicsDamagePercent;
}

[Record]
public partial struct FirePouredOutPassive
{
    /// <summary>Object that the hero releases.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public Fp AttackNumber;

    /// <summary>Added to the attack speed. 0.2: 20 %.</summary>
    public Fp AttackSpeedAddition;
}

[Record]
public partial struct GrowPassive
{
    [State] public Fp Layers;

    /// <summary>Magic resistance for every 100 points of maximum health.</summary>
    public Fp MagicResistanceAddition;

    /// <summary>Physical attack for every 100 points of maximum health. Negative: -10 adds 10.</summary>
    public Fp PhysicalAttackAddition;

    /// <summary>Physical resistance for every 100 points of maximum health.</summary>
    public Fp PhysicalResistanceAddition;

    /// <summary>How much larger the hero is drawn for every 100 points of maximum health.</summary>
    public Fp ShapeAddition;

    /// <summary>Speed for every 100 points of maximum health.</summary>
    public Fp SpeedAddition;
}

[Record]
public partial struct TidePowerPassive
{
    [State] public bool StateActive;

    /// <summary>Object on the hero while the passive is charged.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Projectile;

    /// <summary>Seconds until the passive is charged for the first time.</summary>
    public Fp Cooldown;

    [State] public Fp Time;
}

[Record]
public partial struct DoubleStrikePassive
{
    /// <summary>Object on the hero until the strengthened attack.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Projectile;
    [State] public Fp AttackNumber;
}

[Record]
public partial struct BurningPassive
{
    [State] public MapOf<EntityRef, EntityRef> BurningProjectiles;

    /// <summary>Object that burns the victim.</summary>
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
    /// <summary>Resistance to basic attacks. 0.2: 20 % less damage.</summary>
    public Fp OrdinaryAttackResistance;
}

[Record]
public partial struct InviolabilityPassive
{
    /// <summary>Object sent to the attacker.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}

[Record]
public partial struct PolarIcePassive
{
    /// <summary>Object around the hero while it is alive.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Projectile;
}

[Record]
public partial struct BodyOfHolyLightPassive;

[Record]
public partial struct DesolationPassive
{
    /// <summary>Object that heals the hero with each basic attack.</summary>
    public AssetRefEntityPrototype BloodReturningPrototype;

    /// <summary>Object on an enemy hero without team mates nearby.</summary>
    public AssetRefEntityPrototype MarkPrototype;

    /// <summary>Object that deals the additional damage to a lone hero.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Added to the damage with each level, as a negative number.</summary>
    public Fp AddPerLevel;

    /// <summary>A hero is alone if no team mate is within this distance.</summary>
    public Fp Range;

    [State] public Fp Timer;

    /// <summary>Additional damage, as a negative number.</summary>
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
