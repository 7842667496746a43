using System.Diagnostics.CodeAnalysis;
using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>A projectile, area, tether or piece of a trail: it carries effects to units.</summary>
[Component(14)]
public partial struct ItemData
{
    public int AscriptionAbilityLevel;
    public int ItemLevel;
    public int TeamID;
    public bool Enabled;
    public bool Initialized;
    public bool IsEquipSkill;
    public bool IsOrdinaryAttack;
    public bool IsPassiveSkill;
    public bool IsValidForTower;
    public ListOf<EffectData> Active;
    public ListOf<BehaviorData> BehaviorData;
    public ListOf<EntityRef> EjectionApplyEntity;
    public ListOf<EntityRef> Items;
    public ListOf<EntityRef> LoopApplyTargets;
    public AssetRefAudioPlaybackData SfxOnCreate;
    public EntityRef Owner;
    public EntityRef Target;
    public Fp EntityIndex;
    public Fp EquipmentEffectBonus;
    public FpVec2 FireDirection;
    public FpVec2 InitPosition;
    public FpVec2 SkillPosition;
    public MMFeedback MMFeedback;
    public EntityCount entityCount;
}

/// <summary>An order to spawn a skill object.</summary>
[Record]
public partial struct ProjectileData
{
    public bool IsOwnerAsTarget;
    public bool NoAttackExtend;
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
    public byte ProjectileCount;
    public bool IsDirectionOffset;
    public bool IsFixedPosition;
    public bool IsOrdinaryAttack;
    public bool IsStraightAhead;
    public ListOf<MultiEntityData> Datas;
    public ListOf<AssetRefEntityPrototype> ProjectilePrototype;
    public SpreadType SpreadType;
    public EntityRef Target;
    public Fp CurIndex;
    public Fp Interval;
    public Fp StartInterval;
    public Fp Time;
    public FpVec2 Direction;
}

[Record]
public partial struct MultiEntityData
{
    public Fp index;
    public Fp size;
    public FpVec2 pos;
}

[Record]
public partial struct SameTeamProjectileData
{
    public bool IsEnabled;
    public bool IsSameTeam;
    public AssetRefEntityPrototype SameTeamProjectilePrototype;
}

/// <summary>A picture or shake that the client shows to some.</summary>
[Record]
public partial struct MMFeedback
{
    public bool IsEnabled;
    public bool IsOwnerAndTargetOnly;
    public ListOf<EntityRef> MMFeedbackTargets;
    public Fp Range;
}
