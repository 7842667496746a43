using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A hero's passive.</summary>
[Component(18)]
public partial struct PassiveAbility
{
    /// <summary>Hits that the hero has dealt in this tick.</summary>
    [State] public ListOf<DamageInfo> CauseDamages;
    [State] public bool Initialized;
    /// <summary>Attackers to which the passive INVIOLABILITY has recently reacted.</summary>
    [State] public ListOf<InviolabilityTargetInfo> InviolabilityTargetInfos;
    /// <summary>Objects that mark enemy heroes for the passive DESOLATION, by hero.</summary>
    [State] public MapOf<EntityRef, EntityRef> MarkEntities;

    /// <summary>Type of the passive, with its settings.</summary>
    public PassiveAbilityData Passive;

    /// <summary>The last hit that the hero has taken in this tick.</summary>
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
    /// <summary>Number of recent heavy hits, up to eight.</summary>
    public Fp Layers;
    /// <summary>Tick of the last heavy hit.</summary>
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
    /// <summary>Share by which the physical attack of each hero nearby increases.</summary>
    public Fp PhysicsDamagePercent;
}

[Record]
public partial struct FirePouredOutPassive
{
    /// <summary>Object that the hero releases.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Basic attacks since the hero last released the object.</summary>
    [State] public Fp AttackNumber;

    /// <summary>Added to the attack speed. 0.2: 20 %.</summary>
    public Fp AttackSpeedAddition;
}

[Record]
public partial struct GrowPassive
{
    /// <summary>Maximum health in the last tick, divided by 100.</summary>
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
    /// <summary>Whether the passive is charged.</summary>
    [State] public bool StateActive;

    /// <summary>Object on the hero while the passive is charged.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Projectile;

    /// <summary>
    /// Seconds until the passive is charged for the first time. After the first discharge: the time that charging takes
    /// at the hero's level.
    /// </summary>
    public Fp Cooldown;

    /// <summary>Seconds until the passive is charged.</summary>
    [State] public Fp Time;
}

[Record]
public partial struct DoubleStrikePassive
{
    /// <summary>Object on the hero until the strengthened attack.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Projectile;
    /// <summary>Basic attacks since the last strengthened attack became ready.</summary>
    [State] public Fp AttackNumber;
}

[Record]
public partial struct BurningPassive
{
    /// <summary>Objects that burn heroes, by victim.</summary>
    [State] public MapOf<EntityRef, EntityRef> BurningProjectiles;

    /// <summary>Object that burns the victim.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}

[Record]
public partial struct ShadowPowerPassive;

[Record, State]
public partial struct WindwardPassive
{
    /// <summary>Whether to restore the shield in the next tick.</summary>
    public bool IsRefreshImmediately;
    /// <summary>Distance that the hero has walked since its shield was damaged.</summary>
    public Fp CalDistance;
    /// <summary>Position in the last tick. Zero: the distance is measured from now on.</summary>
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

    /// <summary>Distance from a hero within which no team mate may be, so that the hero counts as alone.</summary>
    public Fp Range;

    /// <summary>Seconds until the marks are updated.</summary>
    [State] public Fp Timer;

    /// <summary>Additional damage, as a negative number.</summary>
    public Fp Value;
}

[Record, State]
public partial struct InviolabilityBuff
{
    /// <summary>Ticks for which the skill can't affect the unit again.</summary>
    public Fp ExistTime;
    /// <summary>Tick in which it last affected the unit.</summary>
    public Fp Time;
}

/// <summary>An attacker to which the passive INVIOLABILITY has reacted.</summary>
[Record, State]
public partial struct InviolabilityTargetInfo
{
    /// <summary>Tick of this reaction.</summary>
    public int FrameNumber;
    public EntityRef Target;
}
