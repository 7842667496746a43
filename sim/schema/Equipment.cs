using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A hero's equipment, and the state of its skills.</summary>
[Component(13)]
public partial struct Inventory
{
    public const int MAX_ITEMS = 6;

    [State] public DamageInfo CauseDamage;
    [State] public ListOf<int> CauseDamageFrameNumber;
    [State] public ListOf<ColdIronTargetInfo> ColdIronTargetInfos;
    [State] public int CurrentLevel;
    [State] public Fp FearlessSufferDamagesNumber;
    [State] public Fp FearlessTime;
    [State] public bool IsReleaseSkill;
    [State] public ListOf<Commodity> Items;
    [State] public int OrdinaryAttackCount;

    /// <summary>Equipment that a bot buys, in this order, by number.</summary>
    public ListOf<int> Preset;

    /// <summary>
    /// Charges for the next basic attack, one for each type, because a hero can have equipment of all types.
    /// </summary>
    [State] public Array3<StrikeHardData> StrikeHards;

    [State] public DamageInfo SufferDamage;
    [State] public ListOf<DamageInfo> SufferDamages;
}

[Record, State]
public partial struct Commodity
{
    public ListOf<CooldownBehavior> AbilityCds;
    public int Index;
}

[Record, State]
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

[Record, State]
public partial struct ColdIronTargetInfo
{
    public int FrameNumber;
    public EntityRef Target;
}

[Record, State]
public partial struct StrikeHardData
{
    public Fp FrameNumber;
    public bool IsSmallPieces;
    public AssetRefEntityPrototype Prototype;
    public StrikeHardType Type;
    public AssetRefEntityPrototype WarriorSpeedPrototype;
}

[Record, State]
public partial struct UniqueEquipSkill
{
    public Fp ExistTime;
    public Fp Time;
}
