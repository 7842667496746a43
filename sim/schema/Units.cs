using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Everything that fights or can be fought: heroes, minions, towers, bases, creatures.</summary>
[Component(5)]
public partial struct CharacterData
{
    /// <summary>Its team has lost when it falls.</summary>
    public bool TeamBase;

    [State] public Fp Coins;
    [State] public Fp TotalCoins;
    [State] public int ContinuousKillingOrContinuousDeath;
    [State] public bool InTheGrass;

    /// <summary>What it is; heroes, minions, buildings and creatures follow other rules.</summary>
    public UnitType Type;

    /// <summary>Which minion it is: how it strikes, and how it grows with the match.</summary>
    public MinionType MinionType;

    /// <summary>-1: it belongs to nobody. Else the half of the map says its team.</summary>
    public int TeamID;

    [State] public int Level;
    [State] public Fp XP;
    [State] public Fp LevelXP;
    [State] public Fp Cooldown;
    [State] public Fp TimeSinceCooldown;

    /// <summary>What it has at the first level.</summary>
    public CharacterStats BaseStats;

    /// <summary>What each further level adds.</summary>
    public LevelUpStats LevelUpStats;

    [State] public PlayerState PlayerState;
    [State] public InvisibleData Invisible;
    [State] public MinionHistoryMovement MinionHistoryMovement;
    [State] public Fp StateTime;
    [State] public PlayerStateTime PlayerStateTime;
    [State] public HeldTime Held;
    [State] public Fp XPGainedTime;

    /// <summary>One of these appears where it falls.</summary>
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

    /// <summary>The one test of who is dead, here and on the screens.</summary>
    public readonly bool IsDead => BaseStats.Health.ModifiedValue <= 0;
}

[Record]
public partial struct CharacterStats
{
    /// <summary>The attack that levels add to; it counts with PhysicalDamage. Negative: -10 hits for 10.</summary>
    public StatsData BaseDamage;

    /// <summary>Magic, with which skills grow. Negative: -50 hits for 50.</summary>
    public StatsData MagicDamage;

    /// <summary>Attack. Negative: -180 hits for 180.</summary>
    public StatsData PhysicalDamage;

    /// <summary>Who has none left falls.</summary>
    public StatsData Health;

    /// <summary>Health that comes back in a second.</summary>
    public StatsData HealthRegen;

    /// <summary>What skills may take.</summary>
    public StatsData Energy;

    /// <summary>Energy that comes back in a second.</summary>
    public StatsData EnergyRegen;

    /// <summary>Units a second.</summary>
    public StatsData Speed;

    /// <summary>602 halve magic damage.</summary>
    public StatsData MagicResistance;

    /// <summary>602 halve physical damage.</summary>
    public StatsData PhysicalResistance;

    /// <summary>0.2: basic attacks come 20 % faster.</summary>
    public StatsData AttackSpeedAddition;

    /// <summary>0.2: skills are ready 20 % sooner; never more than 40 %.</summary>
    public StatsData CDReduction;

    /// <summary>Points of a foe's magic resistance that don't count.</summary>
    public StatsData MagicPierceThrough;

    /// <summary>Points of a foe's physical resistance that don't count.</summary>
    public StatsData PhysicalPierceThrough;

    /// <summary>The share of a foe's magic resistance that doesn't count.</summary>
    public StatsData MagicPierceThroughPercentage;

    /// <summary>The share of a foe's physical resistance that doesn't count.</summary>
    public StatsData PhysicalPierceThroughPercentage;

    /// <summary>The chance of a critical hit, from 0 to 1.</summary>
    public StatsData CriticalHitProbability;

    /// <summary>The least by which a critical hit is multiplied; a hero's 0 is 2.</summary>
    public StatsData CriticalHitEffectMin;

    /// <summary>The most by which a critical hit is multiplied; a hero's 0 is 2.</summary>
    public StatsData CriticalHitEffectMax;

    [State] public EntityRef CriticalHitProjectile;

    /// <summary>The share of physical damage that heals who does it.</summary>
    public StatsData PhysicalBloodSucking;

    /// <summary>The share of magic damage that heals who does it.</summary>
    public StatsData MagicBloodSucking;

    /// <summary>Takes damage in place of health.</summary>
    public StatsData Shield;

    /// <summary>The same against magic damage alone.</summary>
    public StatsData MagicShield;

    /// <summary>0.2: healing gives 20 % more.</summary>
    public StatsData TreatmentEffectBonus;

    [State] public StatsData StrengthenAttack;
    [State] public StatsData StrengthenSkill1;
    [State] public StatsData StrengthenSkill2;
    [State] public StatsData StrengthenSkill3;

    /// <summary>0.2: basic attacks hurt 20 % more.</summary>
    public StatsData DamageBonus;

    /// <summary>Above 0: no hit is critical.</summary>
    public StatsData NoCriticalHit;

    /// <summary>Above 0: the skills of equipment don't work.</summary>
    public StatsData NoEquipmentEffect;

    /// <summary>Above 0: physical damage does nothing.</summary>
    public StatsData PhysicalImmunity;

    /// <summary>Above 0: magic damage does nothing.</summary>
    public StatsData MagicImmunity;

    /// <summary>Above 0: other damage does nothing.</summary>
    public StatsData TrueImmunity;

    /// <summary>0.2: basic attacks hurt 20 % less.</summary>
    public StatsData OrdinaryAttackResistance;

    /// <summary>0.2: stuns, slows and flights last 20 % less.</summary>
    public StatsData Toughness;

    /// <summary>Further reduction for skills with more than 5 seconds of cooldown.</summary>
    public StatsData CalmBoots;

    /// <summary>0.2: all damage is 20 % less.</summary>
    public StatsData DamageReduction;
}

/// <summary>One stat. Modifiers hold what this tick adds; they are gathered anew in each.</summary>
[Record]
public partial struct StatsData
{
    /// <summary>What it is at first.</summary>
    public Fp Value;

    /// <summary>The most that it can be at first; left out, it is the value.</summary>
    public Fp MaxValue;

    [State] public Fp Modifier;
    [State] public Fp ViewModifier;
    [State] public Fp EquipmentValue;
    [State] public Fp PassiveModifier;

    /// <summary>What the rules go by.</summary>
    public readonly Fp ModifiedValue => Value + Modifier;

    /// <summary>What the player is shown.</summary>
    public readonly Fp ModifiedViewValue => Value + ViewModifier;
}

[Record]
public partial struct LevelUpStats
{
    /// <summary>Health.</summary>
    public Fp HealthAdd;

    /// <summary>Attack: negative hurts more.</summary>
    public Fp BaseDamageAdd;

    /// <summary>Physical resistance.</summary>
    public Fp PhysicalResistanceAdd;

    /// <summary>Magic resistance.</summary>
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

/// <summary>For how long the unit would still be held by what another state covers now, and how long that one lasts as a whole.</summary>
[Record, State]
public partial struct HeldTime
{
    public Fp Airborne;
    public Fp Stunned;
    public Fp Unmovable;
    public Fp Whole;
}

[Record, State]
public partial struct InvisibleData
{
    public bool IsInvisible;
    public Fp InvisibleCD;
    public int InvisibleColliderIndex;
}

/// <summary>The player behind a hero.</summary>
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

/// <summary>A hero's or a team's record of the match.</summary>
[Component(20), State]
public partial struct Score
{
    /// <summary>Health that he has taken from heroes.</summary>
    public Fp TotalDamage;

    /// <summary>Health that heroes have taken from him.</summary>
    public Fp TotalSufferDamage;

    /// <summary>
    /// Health that skill objects of his have given to heroes, himself among them; not what lifesteal brings. Of a blow that heals in place
    /// of hurting, its owner has the merit.
    /// </summary>
    public Fp TotalHeal;

    /// <summary>Seconds for which he has kept others from moving.</summary>
    public Fp TotalControlTime;

    /// <summary>Mice whose last blow was his.</summary>
    public int MinionKills;

    /// <summary>Towers whose last blow was his.</summary>
    public int TowerKills;

    /// <summary>Creatures of the garden whose last blow was his.</summary>
    public int NPCKills;

    /// <summary>Heroes whose last blow was his, or that of a tower, a mouse or the map just after his.</summary>
    public int HeroKills;

    /// <summary>Heroes whom another one has felled with his help.</summary>
    public int HeroAssists;

    public int Deaths;

    /// <summary>Whether the palace fell by his blow.</summary>
    public bool BaseKill;

    /// <summary>Heroes whom he has felled since he fell last.</summary>
    public int HeroContinuousKills;

    /// <summary>Seconds for which he was away.</summary>
    public Fp HangUpTime;
}

[Component(22)]
public partial struct TowerData
{
    [Unread] public AssetRefTowerInfo Info;
}
