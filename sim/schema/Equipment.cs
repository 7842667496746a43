using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A hero's equipment, and the state of its skills.</summary>
[Component(13)]
public partial struct Inventory
{
    /// <summary>Number of equipment slots.</summary>
    public const int MAX_ITEMS = 6;

    /// <summary>The hit of this tick to which an equipment skill is reacting.</summary>
    [State] public DamageInfo CauseDamage;
    /// <summary>The hits that the hero has dealt in this tick. If one of them has hit a hero, it comes first.</summary>
    [State] public ListOf<DamageInfo> CauseDamages;
    /// <summary>Ticks in which the hero has recently hit other heroes.</summary>
    [State] public ListOf<int> CauseDamageFrameNumber;
    /// <summary>Attackers that the equipment skill ColdIron has recently slowed.</summary>
    [State] public ListOf<ColdIronTargetInfo> ColdIronTargetInfos;
    /// <summary>
    /// The hero's level in the last tick, counted from 1. 0: not known yet. For the equipment skill RewardForBravery.
    /// </summary>
    [State] public int CurrentLevel;
    /// <summary>Number of recent hits that the equipment skill Fearless counts, up to five.</summary>
    [State] public Fp FearlessSufferDamagesNumber;
    /// <summary>Seconds until the equipment skill Fearless stops counting these hits.</summary>
    [State] public Fp FearlessTime;
    /// <summary>Whether the hero has cast a skill in this tick.</summary>
    [State] public bool IsReleaseSkill;
    /// <summary>The equipment slots.</summary>
    [State] public ListOf<Commodity> Items;
    /// <summary>Basic attacks since the equipment skill ElectricArc last sent out an arc.</summary>
    [State] public int OrdinaryAttackCount;

    /// <summary>Equipment that a bot buys, in this order, by number.</summary>
    public ListOf<int> Preset;

    /// <summary>
    /// Charges for the next basic attack. There is one for each type, because a hero can have equipment of all types.
    /// </summary>
    [State] public Array3<StrikeHardData> StrikeHards;

    /// <summary>
    /// The hit of this tick to which an equipment skill is reacting, or the last hit that the hero has taken.
    /// </summary>
    [State] public DamageInfo SufferDamage;
    /// <summary>The hits that the hero has taken during the last 5 seconds, except for continuous damage.</summary>
    [State] public ListOf<DamageInfo> SufferDamages;
    /// <summary>All hits that the hero has taken in this tick.</summary>
    [State] public ListOf<DamageInfo> SufferDamagesInTick;
}

/// <summary>An equipment slot.</summary>
[Record, State]
public partial struct Commodity
{
    /// <summary>Cooldown of each skill that the equipment in the slot has.</summary>
    public ListOf<CooldownBehavior> AbilityCds;
    /// <summary>Number of the piece of equipment. -1: the slot is empty.</summary>
    public int Index;
}

/// <summary>A hit that a unit has dealt or taken.</summary>
[Record, State]
public partial struct DamageInfo
{
    /// <summary>Change of the victim's health, a negative number.</summary>
    public Fp Amount;
    public DamageType DamageType;
    /// <summary>Strength of the equipment skills that the hit triggers. 1: full.</summary>
    public Fp EquipmentEffectBonus;
    /// <summary>Tick of the hit.</summary>
    public Fp FrameNumber;
    /// <summary>Whether the hit was critical.</summary>
    public bool IsCriticalHit;
    /// <summary>Whether there was a hit in this tick.</summary>
    public bool IsEnabled;
    /// <summary>Whether the damage comes from an equipment skill.</summary>
    public bool IsEquipSkill;
    /// <summary>Whether the hit counts as a basic attack.</summary>
    public bool IsOrdinaryAttack;
    /// <summary>
    /// The unit that has this record: the attacker if it has dealt the hit, or the victim if it has taken the hit.
    /// </summary>
    public EntityRef Owner;
    /// <summary>The other unit of the hit.</summary>
    public EntityRef Target;
}

/// <summary>An attacker that the equipment skill ColdIron has slowed.</summary>
[Record, State]
public partial struct ColdIronTargetInfo
{
    /// <summary>Tick in which the attacker was slowed.</summary>
    public int FrameNumber;
    public EntityRef Target;
}

/// <summary>A charge: additional damage for the next basic attack after a skill.</summary>
[Record, State]
public partial struct StrikeHardData
{
    /// <summary>Tick in which the skill was cast.</summary>
    public Fp FrameNumber;
    /// <summary>Whether the charge comes from the weaker variant of the equipment skill.</summary>
    public bool IsSmallPieces;
    /// <summary>Object that deals the damage.</summary>
    public AssetRefEntityPrototype Prototype;
    public StrikeHardType Type;
    /// <summary>Object that slows the victim. Only the type Warrior has one.</summary>
    public AssetRefEntityPrototype WarriorSpeedPrototype;
}

[Record, State]
public partial struct UniqueEquipSkill
{
    /// <summary>Ticks for which the skill can't affect the unit again.</summary>
    public Fp ExistTime;
    /// <summary>Tick in which it last affected the unit.</summary>
    public Fp Time;
}
