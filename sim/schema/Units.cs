using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A unit: a hero, minion, tower, palace or neutral creature.</summary>
[Component(5)]
public partial struct CharacterData
{
    /// <summary>Whether the unit's team loses the match when the unit is destroyed.</summary>
    public bool TeamBase;

    /// <summary>Gold that the unit has.</summary>
    [State] public Fp Coins;
    /// <summary>Gold that the unit has received in the match, including the starting gold.</summary>
    [State] public Fp TotalCoins;
    /// <summary>Positive: heroes killed since the hero's last death. Negative: deaths since its last kill.</summary>
    [State] public int ContinuousKillingOrContinuousDeath;
    /// <summary>Whether the hero stands in a bush.</summary>
    [State] public bool InTheGrass;

    /// <summary>Type of the unit. Heroes, minions, buildings and neutral creatures follow different rules.</summary>
    public UnitType Type;

    /// <summary>Type of the minion, which decides how it attacks and how it grows during the match.</summary>
    public MinionType MinionType;

    /// <summary>
    /// Team: 0 left, 1 right, -1 neutral. Data only sets -1. The rules set the teams of all other units.
    /// </summary>
    public int TeamID;

    /// <summary>Level, counted from 0.</summary>
    [State] public int Level;
    /// <summary>Experience gained since the last level.</summary>
    [State] public Fp XP;
    /// <summary>Experience needed for the next level.</summary>
    [State] public Fp LevelXP;
    /// <summary>Seconds until a dead hero respawns, or until a dead minion disappears.</summary>
    [State] public Fp Cooldown;
    /// <summary>Seconds since the unit's death.</summary>
    [State] public Fp TimeSinceCooldown;

    /// <summary>Stats at the first level.</summary>
    public CharacterStats BaseStats;

    /// <summary>Stats added with each level above the first.</summary>
    public LevelUpStats LevelUpStats;

    /// <summary>The unit's current state, such as stunned.</summary>
    [State] public PlayerState PlayerState;
    [State] public InvisibleData Invisible;
    [State] public MinionHistoryMovement MinionHistoryMovement;
    /// <summary>Seconds until <see cref="PlayerState"/> ends.</summary>
    [State] public Fp StateTime;
    [State] public PlayerStateTime PlayerStateTime;
    [State] public ControlTimes ControlTimes;
    /// <summary>Seconds since the unit's last regular income of experience and gold.</summary>
    [State] public Fp XPGainedTime;

    /// <summary>Objects of which a random one appears when the unit dies.</summary>
    public ListOf<AssetRefEntityPrototype> DroppablePrototypes;

    /// <summary>Prototype of the hero with its skin. Nothing reads it.</summary>
    [State] public AssetRefEntityPrototype AssetRefPrototype;
    /// <summary>Whether the last hit on this unit was a critical hit.</summary>
    [State] public bool IsCriticalHit;
    /// <summary>Damage multiplier of the last critical hit on this unit.</summary>
    [State] public Fp CriticalHitEffect;
    /// <summary>Whether the hero is recalling to its base.</summary>
    [State] public bool IsBackToCity;
    /// <summary>Seconds until the recall ends.</summary>
    [State] public Fp BackToCityTime;
    /// <summary>Whether the unit has been hit. For heroes, this is reset in every tick.</summary>
    [State] public bool IsUnderAttack;
    /// <summary>The last unit that this unit has hit.</summary>
    [State] public EntityRef AttackingTarget;
    /// <summary>Tick in which this unit last hit another unit.</summary>
    [State] public int AttackingFrame;
    /// <summary>Tick in which this unit was last hit.</summary>
    [State] public int InjuredFrame;
    /// <summary>The last hero that this hero has hit.</summary>
    [State] public EntityRef AttackingHeroTarget;
    /// <summary>Tick in which this hero last hit another hero.</summary>
    [State] public int AttackingHeroFrame;
    /// <summary>Heroes that have hit this hero. They get kills and assists.</summary>
    [State] public ListOf<AttackedHeroInfo> AttackedHeroInfos;
    [State] public InputInfo InputInfo;
    /// <summary>False: the next update sets <see cref="IsTeleport"/>.</summary>
    [State] public bool ResetTeleport;
    /// <summary>
    /// Whether the client must place the unit at its new position at once instead of moving it there smoothly.
    /// </summary>
    [State] public bool IsTeleport;
    [State] public AirborneData Airborne;
    [State] public AdditionalDamageData AdditionalDamage;
    /// <summary>Skill object of a fruit that the hero has eaten.</summary>
    [State] public EntityRef RecoveryEntity;
    /// <summary>Match time in seconds at which a bot begins to act.</summary>
    [State] public Fp AiStartMoveTime;
    [State] public bool IsInvincible;
    /// <summary>Seconds until <see cref="IsInvincible"/> ends.</summary>
    [State] public Fp InvincibleTime;
    /// <summary>Whether the hero's skills have no cooldown, in practice mode.</summary>
    [State] public bool IsCooling;
    /// <summary>For towers and palaces: the hero that the building has hit last.</summary>
    [State] public EntityRef TagTarget;
    /// <summary>
    /// Number of further hits in a row on <see cref="TagTarget"/>. Each of them increases the damage.
    /// </summary>
    [State] public int TagCount;
    /// <summary>Whether the next lethal hit is prevented.</summary>
    [State] public bool IsImmuneFatalHurt;
    /// <summary>
    /// Whether a lethal hit has been prevented. The equipment skill DarkCurtain then starts its cooldown.
    /// </summary>
    [State] public bool ResetFamousKnifeCD;
    /// <summary>Marks that skills have set on the unit.</summary>
    [State] public ListOf<MarkInfo> MarkInfos;
    /// <summary>Minimum speed, which slows can't reduce any further.</summary>
    [State] public Fp MinSpeed;
    /// <summary>
    /// Share by which the effects of this tick change the unit's speed. Negative: the unit is slowed.
    /// </summary>
    [State] public Fp SpeedBonus;
    /// <summary>Seconds until a bot votes on a surrender.</summary>
    [State] public Fp SurrenderTime;
    /// <summary>Seconds since the player's hero last walked or used an ability.</summary>
    [State] public Fp HangUpCheckTime;
    /// <summary>Ticks of recent heavy hits on the unit.</summary>
    [State] public ListOf<int> SufferDamages;
    [State] public UniqueEquipSkill ColdIron;
    [State] public UniqueEquipSkill BingXin;
    /// <summary>Whether the unit has just cast an ability that ends slows.</summary>
    [State] public bool IsReleaseControl;
    [State] public InviolabilityBuff InviolabilityBuff;
    /// <summary>Object of the equipment skill Storm, which speeds the hero up.</summary>
    [State] public EntityRef StormProjectile;
    /// <summary>Whether the hero has changed to its second form.</summary>
    [State] public bool IsSecondForm;
    /// <summary>The last damage that the unit has taken and can return to its enemies, as a negative number.</summary>
    [State] public Fp RefractiveDamage;

    /// <summary>Whether the unit is dead. Rules and screens all use this test.</summary>
    public readonly bool IsDead => BaseStats.Health.ModifiedValue <= 0;
}

/// <summary>The stats of a unit.</summary>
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

    /// <summary>Object that the unit's last critical hit has spawned.</summary>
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

    /// <summary>Modifier 1: the basic attack is replaced by its strengthened form.</summary>
    [State] public StatsData StrengthenAttack;
    /// <summary>Modifier 1: the first skill is replaced by its strengthened form.</summary>
    [State] public StatsData StrengthenSkill1;
    /// <summary>Modifier 1: the second skill is replaced by its strengthened form.</summary>
    [State] public StatsData StrengthenSkill2;
    /// <summary>Modifier 1: the third skill is replaced by its strengthened form.</summary>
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

/// <summary>
/// One stat. Its modifiers only last for one tick, so their sources add them in every tick: first equipment, then
/// passives, then the skill objects that touch the unit.
/// </summary>
[Record]
public partial struct StatsData
{
    /// <summary>Initial value.</summary>
    public Fp Value;

    /// <summary>Maximum value. If left out, it is the initial value.</summary>
    public Fp MaxValue;

    /// <summary>Sum of the modifiers that have been added in this tick so far.</summary>
    [State] public Fp Modifier;
    /// <summary>Modifier of the last complete tick.</summary>
    [State] public Fp ViewModifier;
    /// <summary>Part of Value that comes from equipment. Only used for stats with a maximum.</summary>
    [State] public Fp EquipmentValue;
    /// <summary>Part of Modifier that comes from equipment skills and passives. Only used for speed.</summary>
    [State] public Fp PassiveModifier;

    /// <summary>Value for movement and abilities, which run when all modifiers have been added.</summary>
    public readonly Fp ModifiedValue => Value + Modifier;

    /// <summary>
    /// Value that players see. Hits, equipment and passives use it too, because they run while modifiers are still
    /// being added.
    /// </summary>
    public readonly Fp ModifiedViewValue => Value + ViewModifier;
}

/// <summary>Stats that a unit gains with each level.</summary>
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

/// <summary>A hero that has hit the unit.</summary>
[Record, State]
public partial struct AttackedHeroInfo
{
    /// <summary>The attacker.</summary>
    public EntityRef AttackedHero;
    /// <summary>Tick of the attacker's last hit.</summary>
    public int AttackedFrame;
}

/// <summary>Remaining seconds of a silence, and of states that turn damage into healing.</summary>
[Record, State]
public partial struct PlayerStateTime
{
    /// <summary>Seconds left of a silence that a stronger state covers.</summary>
    public Fp SilencedTime;
    /// <summary>Seconds for which hits by units heal the hero instead of hurting it.</summary>
    public Fp InjuryConvertedToTreatmentTime;
    /// <summary>Seconds for which the hero's passive SHADOWPOWER heals twice as much.</summary>
    public Fp DamageConvertedToTreatmentTime;
}

/// <summary>
/// Durations of control states in seconds. Airborne, Stunned, Unmovable: seconds left of a state that a stronger state
/// covers. <see cref="FullDuration"/>: full duration of the current state.
/// </summary>
[Record, State]
public partial struct ControlTimes
{
    public Fp Airborne;
    public Fp Stunned;
    public Fp Unmovable;
    public Fp FullDuration;
}

/// <summary>How a hero is hidden from its enemies.</summary>
[Record, State]
public partial struct InvisibleData
{
    public bool IsInvisible;
    /// <summary>Seconds until the hero can hide in a bush.</summary>
    public Fp InvisibleCD;
    /// <summary>Entity index of the bush in which the hero stands. -1: none.</summary>
    public int InvisibleColliderIndex;
}

/// <summary>The player or bot behind a hero.</summary>
[Component(19), State]
public partial struct PlayerData
{
    public PlayerRef Player;
    /// <summary>Whether a bot controls the hero.</summary>
    public bool AITakeover;
    public QString64 Nickname;
    public QString64 UserId;
    /// <summary>Identifies the hero, whichever skin it wears.</summary>
    public AssetRefPlayerInfo Info;
    /// <summary>Seat of the hero in its team, from 0.</summary>
    public Fp Index;
    /// <summary>Whether the bot does nothing, in practice mode.</summary>
    public bool IsAiDisable;
    /// <summary>Total number of tickets by which the player has raised the stake in a ladder match.</summary>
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

/// <summary>Marks towers and palaces.</summary>
[Component(22)]
public partial struct TowerData
{
    [Unread] public AssetRefTowerInfo Info;
}
