using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Everything that fights or can be fought: heroes, minions, towers, bases, creatures.</summary>
[Component(5)]
public partial struct CharacterData
{
    public bool TeamBase;
    public Fp Coins;
    public Fp TotalCoins;
    public int ContinuousKillingOrContinuousDeath;
    public bool InTheGrass;
    public UnitType Type;
    public MinionType MinionType;
    public int TeamID;
    public int Level;
    public Fp XP;
    public Fp LevelXP;
    public Fp Cooldown;
    public Fp TimeSinceCooldown;
    public CharacterStats BaseStats;
    public LevelUpStats LevelUpStats;
    public PlayerState PlayerState;
    public InvisibleData Invisible;
    public MinionHistoryMovement MinionHistoryMovement;
    public Fp StateTime;
    public PlayerStateTime PlayerStateTime;
    public HeldTime Held;
    public Fp XPGainedTime;
    public ListOf<AssetRefEntityPrototype> DroppablePrototypes;
    public AssetRefEntityPrototype AssetRefPrototype;
    public bool IsCriticalHit;
    public Fp CriticalHitEffect;
    public bool IsBackToCity;
    public Fp BackToCityTime;
    public bool IsUnderAttack;
    public EntityRef AttackingTarget;
    public int AttackingFrame;
    public int InjuredFrame;
    public EntityRef AttackingHeroTarget;
    public int AttackingHeroFrame;
    public ListOf<AttackedHeroInfo> AttackedHeroInfos;
    public InputInfo InputInfo;
    public bool ResetTeleport;
    public bool IsTeleport;
    public AirborneData Airborne;
    public AdditionalDamageData AdditionalDamage;
    public EntityRef RecoveryEntity;
    public Fp AiStartMoveTime;
    public bool IsInvincible;
    public Fp InvincibleTime;
    public bool IsCooling;
    public EntityRef TagTarget;
    public int TagCount;
    public bool IsImmuneFatalHurt;
    public bool ResetFamousKnifeCD;
    public ListOf<MarkInfo> MarkInfos;
    public Fp MinSpeed;
    public Fp SpeedBonus;
    public Fp SurrenderTime;
    public Fp HangUpCheckTime;
    public ListOf<int> SufferDamages;
    public UniqueEquipSkill ColdIron;
    public UniqueEquipSkill BingXin;
    public bool IsReleaseControl;
    public InviolabilityBuff InviolabilityBuff;
    public EntityRef StormProjectile;
    public bool IsSecondForm;
    public Fp RefractiveDamage;

    /// <summary>The one test of who is dead, here and on the screens.</summary>
    public readonly bool IsDead => BaseStats.Health.ModifiedValue <= 0;
}

[Record]
public partial struct CharacterStats
{
    public StatsData BaseDamage;
    public StatsData MagicDamage;
    public StatsData PhysicalDamage;
    public StatsData Health;
    public StatsData HealthRegen;
    public StatsData Energy;
    public StatsData EnergyRegen;
    public StatsData Speed;
    public StatsData MagicResistance;
    public StatsData PhysicalResistance;
    public StatsData AttackSpeedAddition;
    public StatsData CDReduction;
    public StatsData MagicPierceThrough;
    public StatsData PhysicalPierceThrough;
    public StatsData MagicPierceThroughPercentage;
    public StatsData PhysicalPierceThroughPercentage;
    public StatsData CriticalHitProbability;
    public StatsData CriticalHitEffectMin;
    public StatsData CriticalHitEffectMax;
    public EntityRef CriticalHitProjectile;
    public StatsData PhysicalBloodSucking;
    public StatsData MagicBloodSucking;
    public StatsData Shield;
    public StatsData MagicShield;
    public StatsData TreatmentEffectBonus;
    public StatsData StrengthenAttack;
    public StatsData StrengthenSkill1;
    public StatsData StrengthenSkill2;
    public StatsData StrengthenSkill3;
    public StatsData DamageBonus;
    public StatsData NoCriticalHit;
    public StatsData NoEquipmentEffect;
    public StatsData PhysicalImmunity;
    public StatsData MagicImmunity;
    public StatsData TrueImmunity;
    public StatsData OrdinaryAttackResistance;
    public StatsData Toughness;
    public StatsData CalmBoots;
    public StatsData DamageReduction;
}

/// <summary>One stat. Modifiers hold what this tick adds; they are gathered anew in each.</summary>
[Record]
public partial struct StatsData
{
    public Fp Value;
    public Fp MaxValue;
    public Fp Modifier;
    public Fp ViewModifier;
    public Fp EquipmentValue;
    public Fp PassiveModifier;

    /// <summary>What the rules go by.</summary>
    public readonly Fp ModifiedValue => Value + Modifier;

    /// <summary>What the player is shown.</summary>
    public readonly Fp ModifiedViewValue => Value + ViewModifier;
}

[Record]
public partial struct LevelUpStats
{
    public Fp HealthAdd;
    public Fp BaseDamageAdd;
    public Fp PhysicalResistanceAdd;
    public Fp MagicResistanceAdd;
}

[Record]
public partial struct AttackedHeroInfo
{
    public EntityRef AttackedHero;
    public int AttackedFrame;
}

[Record]
public partial struct PlayerStateTime
{
    public Fp SilencedTime;
    public Fp InjuryConvertedToTreatmentTime;
    public Fp DamageConvertedToTreatmentTime;
}

/// <summary>For how long the unit would still be held by what another state covers now.</summary>
[Record]
public partial struct HeldTime
{
    public Fp Airborne;
    public Fp Stunned;
    public Fp Unmovable;
}

[Record]
public partial struct InvisibleData
{
    public bool IsInvisible;
    public Fp InvisibleCD;
    public int InvisibleColliderIndex;
}

/// <summary>The player behind a hero.</summary>
[Component(19)]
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
[Component(20)]
public partial struct Score
{
    public Fp TotalDamage;
    public Fp TotalSufferDamage;
    public Fp TotalHeal;
    public Fp TotalControlTime;
    public int MinionKills;
    public int TowerKills;
    public int NPCKills;
    public int HeroKills;
    public int HeroAssists;
    public int Deaths;
    public bool BaseKill;
    public int HeroContinuousKills;
    public Fp HangUpTime;
}

[Component(22)]
public partial struct TowerData
{
    public AssetRefTowerInfo Info;
}
