using Velmora.Running;

namespace Velmora.Sim;

/// <summary>The phases of an ability.</summary>
public enum AbilityState
{
    Cooldown,   // can't be cast yet
    Ready,      // waits for a request
    Warming,    // has been cast; its skill object appears soon
}

/// <summary>The types of abilities. Attack is the basic attack.</summary>
public enum AbilityType
{
    None, Attack, Skill_1, Skill_2, Skill_3,

    // Stronger forms, which temporarily replace the normal ones.
    Attack_Strengthen, Skill_1_Strengthen, Skill_2_Strengthen, Skill_3_Strengthen,

    Killing,   // fires its object when the hero kills another hero
    Move,      // only contains a dash, which the effect TRIGGERABILITY starts
    Assist,    // fires its object when the hero helps to kill another hero
}

[PartnerApi]
public enum AnimationType
{
    EndDriftAnim,
}

/// <summary>The stats that can increase the number in a skill's description.</summary>
public enum AttributeBonusType
{
    None, Physical, Magic, PhysicalMagic, PhysicalResistance,
}

/// <summary>The target that an attack chooses if several are in range.</summary>
public enum AutoAttackPriority
{
    HealthPercent = 1,   // the lowest share of its maximum health
    HealthValue = 2,     // the least health
}

/// <summary>The ways in which a bot returns to its base.</summary>
public enum BackToCityType
{
    None,
    SendBackToCity,   // recall
    MoveBackToCity,   // on foot
}

/// <summary>When a contact with a skill object counts.</summary>
public enum CollisionType
{
    Trigger,        // in every tick of the contact
    TriggerEnter,   // only when the contact begins
}

/// <summary>Sounds that are the same for all heroes.</summary>
public enum CommonSfxType
{
    LvlUp, Recall, Recovery, SkillLevelUp, PurchaseEquipment,
}

/// <summary>The parts of a three-part animation.</summary>
public enum CompositeAnimationState
{
    None, Start, Loop, End, Attack,
}

/// <summary>The types of damage.</summary>
public enum DamageType
{
    None,                 // no resistance reduces it
    Physical,
    Magic,
    Percentage,           // a share of the maximum health or of another stat; no resistance reduces it
    PercentagePhysical,   // a share of the maximum health, as physical damage
    PercentageMagic,      // a share of the maximum health, as magic damage
}

/// <summary>
/// Animations of a fruit in the garden. It grows when it is ripe, and shrinks when a hero has eaten it.
/// </summary>
public enum FruitState
{
    Seed, Grow, Full, Shrink,
}

/// <summary>Whether a match runs on a server or only on the player's device.</summary>
public enum GameNetMode
{
    Multiplayer, Local,
}

/// <summary>The phases of a match.</summary>
public enum GamePlayStatus
{
    ConfirmStartGame,   // players confirm the match
    Lobby,              // players choose their heroes
    Prepare,            // countdown to the start of play
    Game,
    Finished,
}

[PartnerApi]
public enum InputButtons;

/// <summary>The recipients of a message: the sender's team or all players.</summary>
public enum InputMessageTeamType
{
    Same, All,
}

/// <summary>The messages that players can send during a match.</summary>
public enum InputMessageType
{
    Attack, Defend, Gather,   // signals, which bots follow, too; Defend means to fall back
    QuickMessage,
    Message,                  // free text
    Emoticon,
}

public enum InventoryActionType
{
    Purchase, Sell,
}

public enum LaneType
{
    Up, Down,
}

/// <summary>The marks that skills can set on units, named after heroes.</summary>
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

/// <summary>The paths that are closed by gates until they open during the match.</summary>
public enum MovableType
{
    None,
    GankPassage,   // paths for attacks from behind
    Secret,        // hidden paths
}

/// <summary>The types of pins on the map. The name is misspelt: it should begin with "Pinned".</summary>
public enum PinedMessageType
{
    Attack, Defend,
}

/// <summary>The states of a unit.</summary>
public enum PlayerState
{
    Normal,
    SpeedUp,                      // only for display
    SlowDown,                     // only for display
    Airborne,
    Stunned,
    SuperArmor,                   // only for display
    Unmovable,                    // can't walk
    Invincible,
    Silenced,                     // can't use skills
    Disappear,                    // can't be hit or chosen as a target
    InjuryConvertedToTreatment,   // hits by units heal
    PhysicalImmunity,             // only for display
    DamageConvertedToTreatment,   // the passive SHADOWPOWER heals twice as much
}

public enum SkillData
{
    Attack, Skill1, Skill2, Skill3,
}

/// <summary>
/// How several objects are fired, see <see cref="Ability.SpreadType"/> and <see cref="MultiEntity.SpreadType"/>.
/// </summary>
public enum SpreadType
{
    None, Omni, Spread, RocketBarrage, FirePouredOut,
}

/// <summary>
/// The stats that effects and equipment can change. <see cref="CharacterStats"/> explains most of them. STATS has no
/// effect on CriticalHitProbability and CriticalHitEffect: use CRITICALHIT.
/// </summary>
public enum StatsType
{
    Health, Energy, MagicResistance, PhysicalResistance, Speed, HealthRegen, EnergyRegen, BaseDamage, Invisibility,
    Shield, AttackSpeedAddition, CDReduction, MagicDamage, PhysicalDamage, PhysicalBloodSucking, MagicBloodSucking,
    CriticalHitProbability, CriticalHitEffect, TreatmentEffectBonus, DamageBonus, NoCriticalHit, NoEquipmentEffect,
    PhysicalImmunity, MagicImmunity, TrueImmunity, Toughness, DamageReduction,
}

/// <summary>The parts of a stat.</summary>
public enum StatsValue
{
    Value,
    Max,        // the maximum of the value
    Modifier,   // a change for one tick
}

/// <summary>How a unit that was hit moves on screen.</summary>
public enum StrikeEffectType
{
    Vibration, Swing,
}

/// <summary>The types of charges for the next basic attack, see <see cref="StrikeHardData"/>.</summary>
public enum StrikeHardType
{
    No, Magic, Physics, Warrior,
}

public enum UnitType
{
    Minion,
    Tower,
    NPC,      // neutral creature
    Hero,
    Base,     // palace
}

/// <summary>The attributes of a hero that heirlooms can increase.</summary>
public enum AttributeType
{
    MaxHealth, HealthRegen, PhysicalDamage, MagicDamage, PhysicalResistance, MagicResistance, Speed,
    AttackSpeedAddition, CDReduction, PhysicalPierceThrough, MagicPierceThrough, CriticalHitProbability,
    CriticalHitEffect, PhysicalBloodSucking, MagicBloodSucking,
}

/// <summary>The slots for heirlooms.</summary>
public enum InheritType
{
    Pauldrons, Helmets, Necklaces, Gauntlets, ChestArmor, Rings, Weapons, Shoes, Accessories,
}

/// <summary>The rarity of an heirloom.</summary>
public enum InheritQuality
{
    Empty, Ordinary, Rare, Epic,
}

/// <summary>The groups of equipment in the shop. Move contains the boots.</summary>
public enum CommodityType
{
    Physics, Magic, Defense, Move,
}

/// <summary>How an equipment skill is triggered.</summary>
public enum EquipSkillTriggerType
{
    Initiative,   // when the player uses the skill
    Passive,      // automatically
}

/// <summary>
/// The skills of equipment. Each has a method with the same name in <see cref="EquipmentSkillRunner"/>, which explains
/// it.
/// </summary>
public enum EquipSkillName
{
    Dilapidated, Cut, Disabled, Reincarnation, EndlessBlade, ElectricArc, BreakTheArmy, RewardForBravery, Guard,
    VirtualUnableStaff, Ruin, Echo, Engrave, Bloodthirsty, ColdIron, Ancestry, DenseFog, ResistTheDevil, BingXin,
    Fearless, Recovery, ThistlesAndThorns, TurnOverThorn, ArmorBreaking, DarkCurtain, SeriouslyInjured, StrikeHard,
    Storm, BreakTheDevil, DawnArmorBreaking, Dawn, MagicShield, FrozenIce, Frostbite, Torment, MagicStrikeHard,
    Twilight, FireOfRetribution, WarriorStrikeHard, WarriorGuard, DivineAction, ShadowForbearance, Resistance,
    CalmBoots, MagicWave, BreakMagic,
}

/// <summary>How far obstacles allow a movement.</summary>
public enum KCCMovementType
{
    None,      // an obstacle blocks the way
    Free,      // there is no obstacle
    Tangent,   // the unit slides along an obstacle
}

/// <summary>The type of a unit as derived from its components, see <see cref="CharacterProxy"/>.</summary>
public enum ProxyType
{
    None, Hero, Tower, Base, Minion, NPC,
}

/// <summary>The units that a skill object affects, and how it moves and ends.</summary>
[Flags]
public enum BehaviorConditions : long
{
    SpecialAttack = 1L << 0,        // has no effect
    Destroy = 1L << 1,              // ends after the first unit
    Snap = 1L << 2,                 // stays exactly on its target
    Auto = 1L << 4,                 // has no effect
    SameTeam = 1L << 8,             // affects allies
    EnemyTeam = 1L << 16,           // affects enemies
    InitOwnerAsTarget = 1L << 32,   // targets its owner
    IgnoreMinion = 1L << 36,        // doesn't affect minions
    SingleTarget = 1L << 37,        // only affects the first unit
    DestroyAfterApply = 1L << 38,   // ends after it has affected all units inside
    Building = 1L << 39,            // reacts to walls, towers and palaces
}

/// <summary>When an effect acts, as explained at <see cref="StatsEffect.Flags"/>.</summary>
[Flags]
public enum EffectFlags : long
{
    Continuous = 1L << 1,
    MultipleShots = 1L << 2,
    Restore = 1L << 4,
    Second = 1L << 8,
}

/// <summary>Further effects that a hit can trigger.</summary>
[Flags]
public enum TriggerEffect : long
{
    CriticalHit = 1L << 0,
    Bloodsucking = 1L << 1,      // lifesteal
    EquipmentEffect = 1L << 2,   // equipment skills
}
