using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>A hero's equipment and what its skills remember.</summary>
[Component(13)]
public partial struct Inventory
{
    public const int MAX_ITEMS = 6;

    public DamageInfo CauseDamage;
    public ListOf<int> CauseDamageFrameNumber;
    public ListOf<ColdIronTargetInfo> ColdIronTargetInfos;
    public int CurrentLevel;
    public Fp FearlessSufferDamagesNumber;
    public Fp FearlessTime;
    public bool IsReleaseSkill;
    public ListOf<Commodity> Items;
    public int OrdinaryAttackCount;
    public ListOf<int> Preset;
    public StrikeHardData StrikeHard;
    public DamageInfo SufferDamage;
    public ListOf<DamageInfo> SufferDamages;
}

[Record]
public partial struct Commodity
{
    public ListOf<CooldownBehavior> AbilityCds;
    public int Index;
}

[Record]
public partial struct DamageInfo
{
    public Fp Amount;
    public DamageType DamageType;
    public Fp EquipmentEffectBonus;
    public Fp FrameNumber;
    public bool IsEnabled;
    public bool IsEquipSkill;
    public bool IsOrdinaryAttack;
    public EntityRef Owner;
    public EntityRef Target;
}

[Record]
public partial struct ColdIronTargetInfo
{
    public int FrameNumber;
    public EntityRef Target;
}

[Record]
public partial struct StrikeHardData
{
    public Fp FrameNumber;
    public bool IsSmallPieces;
    public AssetRefEntityPrototype Prototype;
    public StrikeHardType Type;
    public AssetRefEntityPrototype WarriorSpeedPrototype;
}

[Record]
public partial struct UniqueEquipSkill
{
    public Fp ExistTime;
    public Fp Time;
}
