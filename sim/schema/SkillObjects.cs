using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A projectile, area, tether or piece of a trail: it carries effects to units.</summary>
[Component(14)]
public partial struct ItemData
{
    /// <summary>-1: its effects grow with its owner's level, if its skill has none.</summary>
    public int AscriptionAbilityLevel;

    /// <summary>-1: its skill has no level.</summary>
    public int ItemLevel;

    [State] public int TeamID;
    [State] public bool Enabled;
    [State] public bool Initialized;
    [State] public bool IsEquipSkill;
    [State] public bool IsOrdinaryAttack;
    [State] public bool IsPassiveSkill;
    [State] public bool IsValidForTower;

    /// <summary>What it does to whom it reaches.</summary>
    public ListOf<EffectData> Active;

    /// <summary>How it moves, how long it lives, when it acts. They work in this order.</summary>
    public ListOf<BehaviorData> BehaviorData;

    [State] public ListOf<EntityRef> EjectionApplyEntity;
    [State] public ListOf<EntityRef> Items;
    [State] public ListOf<EntityRef> LoopApplyTargets;

    /// <summary>Heard when it appears.</summary>
    public AssetRefAudioPlaybackData SfxOnCreate;

    [State] public EntityRef Owner;
    [State] public EntityRef Target;
    [State] public Fp EntityIndex;
    [State] public Fp EquipmentEffectBonus;
    [State] public FpVec2 FireDirection;
    [State] public FpVec2 InitPosition;
    [State] public FpVec2 SkillPosition;

    /// <summary>Who feels it in his picture.</summary>
    public MMFeedback MMFeedback;

    /// <summary>Further objects that it sends out.</summary>
    public EntityCount entityCount;
}

/// <summary>An order to spawn a skill object.</summary>
[Record]
public partial struct ProjectileData
{
    /// <summary>It goes to the owner.</summary>
    public bool IsOwnerAsTarget;

    /// <summary>It is no basic attack, though its sender may be one.</summary>
    public bool NoAttackExtend;

    /// <summary>The object.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}

/// <summary>The emitter of a skill object, if it has one.</summary>
[Union]
public partial struct EntityCount
{
    [UnscopedRef] public partial ref MultiEntity multiEntity { get; }
}

/// <summary>Spawns several shots from one skill object.</summary>
[Record]
public partial struct MultiEntity
{
    /// <summary>With Omni: how many times it shoots on its way round.</summary>
    public byte ProjectileCount;

    /// <summary>The places of the slots lie on the line of flight.</summary>
    public bool IsDirectionOffset;

    /// <summary>Shots begin at the object, at the place of their slot.</summary>
    public bool IsFixedPosition;

    [State] public bool IsOrdinaryAttack;

    /// <summary>Shots fly straight to the left or right.</summary>
    public bool IsStraightAhead;

    /// <summary>Slots: one for each shot.</summary>
    public ListOf<MultiEntityData> Datas;

    /// <summary>What is shot; slots name it by its place in this list, from 0.</summary>
    public ListOf<AssetRefEntityPrototype> ProjectilePrototype;

    /// <summary>None shoots slot by slot, Omni all around, RocketBarrage in pairs at the weakest, FirePouredOut at all who are near.</summary>
    public SpreadType SpreadType;

    [State] public EntityRef Target;
    [State] public Fp CurIndex;

    /// <summary>Seconds from one shot to the next.</summary>
    public Fp Interval;

    /// <summary>Seconds until the first one.</summary>
    public Fp StartInterval;

    [State] public Fp Time;
    [State] public FpVec2 Direction;
}

[Record]
public partial struct MultiEntityData
{
    /// <summary>The place of its object in ProjectilePrototype.</summary>
    public Fp index;

    /// <summary>How large it is drawn; 0: as always.</summary>
    public Fp size;

    /// <summary>Where it begins, for a flight to the right.</summary>
    public FpVec2 pos;
}

[Record]
public partial struct SameTeamProjectileData
{
    /// <summary>With no foe in view the ability goes for a friend.</summary>
    public bool IsEnabled;

    [State] public bool IsSameTeam;

    /// <summary>What it sends to him in place of its own object.</summary>
    public AssetRefEntityPrototype SameTeamProjectilePrototype;
}

/// <summary>A picture or shake that the client shows to some.</summary>
[Record]
public partial struct MMFeedback
{
    /// <summary>The pictures of some players shake.</summary>
    public bool IsEnabled;

    /// <summary>Those of the owner and his target.</summary>
    public bool IsOwnerAndTargetOnly;

    [State] public ListOf<EntityRef> MMFeedbackTargets;

    /// <summary>Else of the owner, and of all so near to the object.</summary>
    public Fp Range;
}
