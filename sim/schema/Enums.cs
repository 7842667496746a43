using Velmora.Running;

namespace Velmora.Sim;

public enum AbilityState
{
    Cooldown, Ready, Warming,
}

public enum AbilityType
{
    None, Attack, Skill_1, Skill_2, Skill_3, Attack_Strengthen, Skill_1_Strengthen, Skill_2_Strengthen,
    Skill_3_Strengthen, Killing, Move, Assist,
}

[PartnerApi]
public enum AnimationType
{
    EndDriftAnim,
}

public enum AttributeBonusType
{
    None, Physical, Magic, PhysicalMagic, PhysicalResistance,
}

public enum AutoAttackPriority
{
    HealthPercent = 1, HealthValue = 2,
}

public enum BackToCityType
{
    None, SendBackToCity, MoveBackToCity,
}

public enum CollisionType
{
    Trigger, TriggerEnter,
}

public enum CommonSfxType
{
    LvlUp, Recall, Recovery, SkillLevelUp, PurchaseEquipment,
}

public enum CompositeAnimationState
{
    None, Start, Loop, End, Attack,
}

public enum DamageType
{
    None, Physical, Magic, Percentage, PercentagePhysical, PercentageMagic,
}

public enum FruitState
{
    Seed, Grow, Full, Shrink,
}

public enum GameNetMode
{
    Multiplayer, Local,
}

public enum GamePlayStatus
{
    ConfirmStartGame, Lobby, Prepare, Game, Finished,
}

[PartnerApi]
public enum InputButtons;

public enum InputMessageTeamType
{
    Same, All,
}

public enum InputMessageType
{
    Attack, Defend, Gather, QuickMessage, Message, Emoticon,
}

public enum InventoryActionType
{
    Purchase, Sell,
}

public enum LaneType
{
    Up, Down,
}

public enum MarkType
{
    Mulan, Enchantress,
}

public enum MinionType
{
    None, Soldier, Mage, Tank, SuperSoldier,
}

[PartnerApi]
public enum MobaMessageType
{
    None, Buff, Debuff, Damage, PowerUp, LevelUp, Kill, XP, Pin,
}

public enum MovableType
{
    None, GankPassage, Secret,
}

/// <summary>Types of pins on the map. The name is misspelt, but others rely on it.</summary>
public enum PinedMessageType
{
    Attack, Defend,
}

public enum PlayerState
{
    Normal, SpeedUp, SlowDown, Airborne, Stunned, SuperArmor, Unmovable, Invincible, Silenced, Disappear,
    InjuryConvertedToTreatment, PhysicalImmunity, DamageConvertedToTreatment,
}

public enum SkillData
{
    Attack, Skill1, Skill2, Skill3,
}

public enum SpreadType
{
    None, Omni, Spread, RocketBarrage, FirePouredOut,
}

public enum StatsType
{
    Health, Energy, MagicResistance, PhysicalResistance, Speed, HealthRegen, EnergyRegen, BaseDamage, Invisibility,
    Shield, AttackSpeedAddition, CDReduction, MagicDamage, PhysicalDamage, PhysicalBloodSucking, MagicBloodSucking,
    CriticalHitProbability, CriticalHitEffect, TreatmentEffectBonus, DamageBonus, NoCriticalHit, NoEquipmentEffect,
    PhysicalImmunity, MagicImmunity, TrueImmunity, Toughness, DamageReduction,
}

public enum StatsValue
{
    Value, Max, Modifier,
}

public enum StrikeEffectType
{
    Vibration, Swing,
}

public enum StrikeHardType
{
    No, Magic, Physics, Warrior,
}

public enum UnitType
{
    Minion, Tower, NPC, Hero, Base,
}

public enum AttributeType
{
    MaxHealth, HealthRegen, PhysicalDamage, MagicDamage, PhysicalResistance, MagicResistance, Speed,
    AttackSpeedAddition, CDReduction, PhysicalPierceThrough, MagicPierceThrough, CriticalHitProbability,
    CriticalHitEffect, PhysicalBloodSucking, MagicBloodSucking,
}

public enum InheritType
{
    Pauldrons, Helmets, Necklaces, Gauntlets, ChestArmor, Rings, Weapons, Shoes, Accessories,
}

public enum InheritQuality
{
    Empty, Ordinary, Rare, Epic,
}

public enum CommodityType
{
    Physics, Magic, Defense, Move,
}

public enum EquipSkillTriggerType
{
    Initiative, Passive,
}

public enum EquipSkillName
{
    Dilapidated, Cut, Disabled, Reincarnation, EndlessBlade, ElectricArc, BreakTheArmy, RewardForBravery, Guard,
    VirtualUnableStaff, Ruin, Echo, Engrave, Bloodthirsty, ColdIron, Ancestry, DenseFog, ResistTheDevil, BingXin,
    Fearless, Recovery, ThistlesAndThorns, TurnOverThorn, ArmorBreaking, DarkCurtain, SeriouslyInjured, StrikeHard,
    Storm, BreakTheDevil, DawnArmorBreaking, Dawn, MagicShield, FrozenIce, Frostbite, Torment, MagicStrikeHard,
    Twilight, FireOfRetribution, WarriorStrikeHard, WarriorGuard, DivineAction, ShadowForbearance, Resistance,
    CalmBoots, MagicWave, BreakMagic,
}

public enum KCCMovementType
{
    None, Free, Tangent,
}

public enum ProxyType
{
    None, Hero, Tower, Base, Minion, NPC,
}

[Flags]
public enum BehaviorConditions : long
{
    SpecialAttack = 1L << 0,
    Destroy = 1L << 1,
    Snap = 1L << 2,
    Auto = 1L << 4,
    SameTeam = 1L << 8,
    EnemyTeam = 1L << 16,
    InitOwnerAsTarget = 1L << 32,
    IgnoreMinion = 1L << 36,
    SingleTarget = 1L << 37,
    DestroyAfterApply = 1L << 38,
    Building = 1L << 39,
}

[Flags]
public enum EffectFlags : long
{
    Continuous = 1L << 1,
    MultipleShots = 1L << 2,
    Restore = 1L << 4,
    Second = 1L << 8,
}

[Flags]
public enum TriggerEffect : long
{
    CriticalHit = 1L << 0,
    Bloodsucking = 1L << 1,
    EquipmentEffect = 1L << 2,
}
