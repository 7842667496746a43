using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A unit: a hero, minion, tower, palace or neutral creature.</summary>
[Component(5)]
public partial struct CharacterData
{
    /// <summary>Whether the unit's team loses the match when the unit is destroyed.</summary>
    public bool TeamBase;

    [State] public Fp Coins;
    [State] public Fp TotalCoins;
    [State] public int ContinuousKillingOrContinuousDeath;
    [State] public bool InTheGrass;

    /// <summary>Type of the unit. Heroes, minions, buildings and neutral creatures follow different rules.</summary>
    public UnitType Type;

    /// <summary>Type of the minion, which decides how it attacks and how it grows during the match.</summary>
    public MinionType MinionType;

    /// <summary>-1: neutral. Otherwise the unit belongs to the team on whose half of the map it stands.</summary>
    public int TeamID;

    [State] public int Level;
    [State] public Fp XP;
    [State] public Fp LevelXP;
    [State] public Fp Cooldown;
    [State] public Fp TimeSinceCooldown;

    /// <summary>Stats at the first level.</summary>
    public CharacterStats BaseStats;

    /// <summary>Stats added with each level above the first.</summary>
    public LevelUpStats LevelUpStats;

    [State] public PlayerState PlayerState;
    [State] public InvisibleData Invisible;
    [State] public MinionHistoryMovement MinionHistoryMovement;
    [State] public Fp StateTime;
    [State] public PlayerStateTime PlayerStateTime;
    [State] public ControlTimes ControlTimes;
    [State] public Fp XPGainedTime;

    /// <summary>Objects of which a random one appears when the unit dies.</summary>
    public ListOf<AssetRefEntityPrototype> DroppablePrototypes;

    [State] public AssetRefEntityPrototype AssetRefPrototype;
    [State] public bool IsCriticalHit;
    [State] public Fp CriticalHitEffect;
    [State] public bool IsBackToCity;
    [State] public Fp BackToCityTime;
    [State] public bool IsUnderAttack;
    [State] public EntityRef AttackingTarget;
    [State] public int AttackingFrame;
    [State] public int InjuredFrame;
    [State] public EntityRef AttackingHeroTarget;
    [State] public int AttackingHeroFrame;
    [State] public ListOf<AttackedHeroInfo> AttackedHeroInfos;
    [State] public InputInfo InputInfo;
    [State] public bool ResetTeleport;
    [State] public bool IsTeleport;
    [State] public AirborneData Airborne;
    [State] public AdditionalDamageData AdditionalDamage;
    [State] public EntityRef RecoveryEntity;
    [State] public Fp AiStartMoveTime;
    [State] public bool IsInvincible;
    [State] public Fp InvincibleTime;
    [State] public bool IsCooling;
    [State] public EntityRef TagTarget;
    [State] public int TagCount;
    [State] public bool IsImmuneFatalHurt;
    [State] public bool ResetFamousKnifeCD;
    [State] public ListOf<MarkInfo> MarkInfos;
    [State] public Fp MinSpeed;
    [State] public Fp SpeedBonus;
    [State] public Fp SurrenderTime;
    [State] public Fp HangUpCheckTime;
    [State] public ListOf<int> SufferDamages;
    [State] public UniqueEquipSkill ColdIron;
    [State] public UniqueEquipSkill BingXin;
    [State] public bool IsReleaseControl;
    [State] public InviolabilityBuff InviolabilityBuff;
    [State] public EntityRef StormProjectile;
    [State] public bool IsSecondForm;
    [State] public Fp RefractiveDamage;

    /// <summary>Whether the unit is dead. Rules and screens all use this test.</summary>
    public readonly bool IsDead => BaseStats.Health.ModifiedValue <= 0;
}

[Record]
public partial struct CharacterStats
{
    /// <summary>
    /// Physical attack that grows with levels. It is added to PhysicalDamage. Negative: -10 hits for 10.
    /// </summary>
    public StatsData BaseDamage;

    /// <summary>Magic attack, which increases the damage of skills. Negative: -50 hits for 50.</summary>
    public StatsData MagicDamage;

    /// <summary>Physical attack. Negative: -180 hits for 180.</summary>
    public StatsData PhysicalDamage;

    /// <summary>Health. The unit dies when none is left.</summary>
    public StatsData Health;

    /// <summary>Health regenerated per second.</summary>
    public StatsData HealthRegen;

    /// <summary>Energy, which skills can use up.</summary>
    public StatsData Energy;

    /// <summary>Energy regenerated per second.</summary>
    public StatsData EnergyRegen;

    /// <summary>Speed in units per second.</summary>
    public StatsData Speed;

    /// <summary>Magic resistance. 602 halves magic damage.</summary>
    public StatsData MagicResistance;

    /// <summary>Physical resistance. 602 halves physical damage.</summary>
    public StatsData PhysicalResistance;

    /// <summary>Attack speed bonus. 0.2: basic attacks are 20 % faster.</summary>
    public StatsData AttackSpeedAddition;

    /// <summary>Cooldown reduction for skills. 0.2: 20 % shorter; the maximum is 40 %.</summary>
    public StatsData CDReduction;

    /// <summary>Magic penetration: points of the enemy's magic resistance that are ignored.</summary>
    public StatsData MagicPierceThrough;

    /// <summary>Physical penetration: points of the enemy's physical resistance that are ignored.</summary>
    public StatsData PhysicalPierceThrough;

    /// <summary>Magic penetration as a share of the enemy's magic resistance.</summary>
    public StatsData MagicPierceThroughPercentage;

    /// <summary>Physical penetration as a share of the enemy's physical resistance.</summary>
    public StatsData PhysicalPierceThroughPercentage;

    /// <summary>Chance of a critical hit, from 0 to 1.</summary>
    public StatsData CriticalHitProbability;

    /// <summary>Minimum damage multiplier of a critical hit. For heroes, 0 means 2.</summary>
    public StatsData CriticalHitEffectMin;

    /// <summary>Maximum damage multiplier of a critical hit. For heroes, 0 means 2.</summary>
    public StatsData CriticalHitEffectMax;

    [State] public EntityRef CriticalHitProjectile;

    /// <summary>Physical lifesteal: share of the physical damage dealt that heals the unit.</summary>
    public StatsData PhysicalBloodSucking;

    /// <summary>Magic lifesteal: share of the magic damage dealt that heals the unit.</summary>
    public StatsData MagicBloodSucking;

    /// <summary>Shield. It takes damage in place of health.</summary>
    public StatsData Shield;

    /// <summary>Shield that only takes magic damage.</summary>
    public StatsData MagicShield;

    /// <summary>Healing bonus. 0.2: the unit is healed by 20 % more.</summary>
    public StatsData TreatmentEffectBonus;

    [State] public StatsData StrengthenAttack;
    [State] public StatsData StrengthenSkill1;
    [State] public StatsData StrengthenSkill2;
    [State] public StatsData StrengthenSkill3;

    /// <summary>Damage bonus of basic attacks. 0.2: 20 % more damage.</summary>
    public StatsData DamageBonus;

    /// <summary>Above 0: the unit can't land critical hits.</summary>
    public StatsData NoCriticalHit;

    /// <summary>Above 0: the unit's hits trigger neither its equipment nor its passive.</summary>
    public StatsData NoEquipmentEffect;

    /// <summary>Share of physical damage that is ignored. 1: immune.</summary>
    public StatsData PhysicalImmunity;

    /// <summary>Share of magic damage that is ignored. 1: immune.</summary>
    public StatsData MagicImmunity;

    /// <summary>Share of other damage that is ignored. 1: immune.</summary>
    public StatsData TrueImmunity;

    /// <summary>Resistance to basic attacks. 0.2: 20 % less damage.</summary>
    public StatsData OrdinaryAttackResistance;

    /// <summary>Toughness. 0.2: stuns, slows and knock-ups are 20 % shorter.</summary>
    public StatsData Toughness;

    /// <summary>Additional cooldown reduction for skills with a cooldown of more than 5 seconds.</summary>
    public StatsData CalmBoots;

    /// <summary>Damage reduction. 0.2: the unit takes 20 % less damage.</summary>
    public StatsData DamageReduction;
}

/// <summary>One stat. Its modifiers only last for one tick, so their sources add them in every tick.</summary>
[Record]
public partial struct StatsData
{
    /// <summary>Initial value.</summary>
    public Fp Value;

    /// <summary>Maximum value. If left out, it is the initial value.</summary>
    public Fp MaxValue;

    [State] public Fp Modifier;
    [State] public Fp ViewModifier;
    [State] public Fp EquipmentValue;
    [State] public Fp PassiveModifier;

    /// <summary>Value that the rules use.</summary>
    public readonly Fp ModifiedValue => Value + Modifier;

    /// <summary>Value that players see.</summary>
    public readonly Fp ModifiedViewValue => Value + ViewModifier;
}

[Record]
public partial struct LevelUpStats
{
    /// <summary>Health added with each level.</summary>
    public Fp HealthAdd;

    /// <summary>Physical attack added with each level. Negative: -10 adds 10.</summary>
    public Fp BaseDamageAdd;

    /// <summary>Physical resistance added with each level.</summary>
    public Fp PhysicalResistanceAdd;

    /// <summary>Magic resistance added with each level.</summary>
    public Fp MagicResistanceAdd;
}

[Record, State]
public partial struct AttackedHeroInfo
{
    public EntityRef AttackedHero;
    public int AttackedFrame;
}

[Record, State]
public partial struct PlayerStateTime
{
    public Fp SilencedTime;
    public Fp InjuryConvertedToTreatmentTime;
    public Fp DamageConvertedToTreatmentTime;
}

/// <summary>
/// Times of control states in seconds. Airborne, Stunned, Unmovable: time left of states that a stronger state covers.
/// <see cref="FullDuration"/>: full duration of the current state.
/// </summary>
[Record, State]
public partial struct ControlTimes
{
    public Fp Airborne;
    public Fp Stunned;
    public Fp Unmovable;
    public Fp FullDuration;
}

[Record, State]
public partial struct InvisibleData
{
    public bool IsInvisible;
    public Fp InvisibleCD;
    public int InvisibleColliderIndex;
}

/// <summary>The player or bot behind a hero.</summary>
[Component(19), State]
public partial struct PlayerData
{
    public PlayerRef Player;
    public bool AITakeover;
    public QString64 Nickname;
    public QString64 UserId;
    public AssetRefPlayerInfo Info;
    public Fp Index;
    public bool IsAiDisable;
    public Fp RaiseCount;
}

/// <summary>Statistics of a hero or a team in the match.</summary>
[Component(20), State]
public partial struct Score
{
    /// <summary>Damage dealt to heroes.</summary>
    public Fp TotalDamage;

    /// <summary>Damage taken from heroes.</summary>
    public Fp TotalSufferDamage;

    /// <summary>
    /// Health that the hero's skill objects have restored to heroes, including itself. Lifesteal doesn't count. If an
    /// enemy's hit heals instead of hurting, it counts for the healed hero.
    /// </summary>
    public Fp TotalHeal;

    /// <summary>Seconds for which the hero has kept other heroes stunned or in the air.</summary>
    public Fp TotalControlTime;

    /// <summary>Minions killed.</summary>
    public int MinionKills;

    /// <summary>Towers destroyed.</summary>
    public int TowerKills;

    /// <summary>Neutral creatures killed.</summary>
    public int NPCKills;

    /// <summary>
    /// Heroes killed, including those that a tower, a minion or the map finished off soon after the hero's last hit.
    /// </summary>
    public int HeroKills;

    /// <summary>Assists: heroes that others have killed with this hero's help.</summary>
    public int HeroAssists;

    public int Deaths;

    /// <summary>Whether the hero has destroyed the enemy palace.</summary>
    public bool BaseKill;

    /// <summary>Heroes killed since the hero's last death.</summary>
    public int HeroContinuousKills;

    /// <summary>Seconds for which the player was away or idle.</summary>
    public Fp HangUpTime;
}

[Component(22)]
public partial struct TowerData
{
    [Unread] public AssetRefTowerInfo Info;
}
