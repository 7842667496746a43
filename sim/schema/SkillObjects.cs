using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A skill object, such as a projectile, an area or a tether. It applies effects to units.</summary>
[Component(14)]
public partial struct ItemData
{
    /// <summary>
    /// Level for the object's effects if ItemLevel is -1. If both levels are -1, the effects grow with the owner's
    /// level.
    /// </summary>
    public int AscriptionAbilityLevel;

    /// <summary>Level of the skill that the object belongs to. -1: none.</summary>
    public int ItemLevel;

    [State] public int TeamID;
    /// <summary>Whether the object is updated and reacts to contacts.</summary>
    [State] public bool Enabled;
    /// <summary>Whether the object has been set up.</summary>
    [State] public bool Initialized;
    /// <summary>Whether an equipment skill has spawned the object.</summary>
    [State] public bool IsEquipSkill;
    /// <summary>Whether the object counts as a basic attack.</summary>
    [State] public bool IsOrdinaryAttack;
    /// <summary>Whether a passive has spawned the object.</summary>
    [State] public bool IsPassiveSkill;
    /// <summary>Whether the object affects towers and palaces even if it isn't a basic attack.</summary>
    [State] public bool IsValidForTower;

    /// <summary>Effects on the units that the object reaches.</summary>
    public ListOf<EffectData> Active;

    /// <summary>How the object moves, how long it lasts and when it acts. Behaviours run in this order.</summary>
    public ListOf<BehaviorData> BehaviorData;

    /// <summary>Units to which the object has already bounced.</summary>
    [State] public ListOf<EntityRef> EjectionApplyEntity;
    /// <summary>The object itself and the pieces of its trail.</summary>
    [State] public ListOf<EntityRef> Items;
    /// <summary>Units that a repeating object has affected, with one entry for each time.</summary>
    [State] public ListOf<EntityRef> LoopApplyTargets;

    /// <summary>Sound that is played when the object appears.</summary>
    public AssetRefAudioPlaybackData SfxOnCreate;

    /// <summary>The unit or skill object that gets the credit for the object's effects.</summary>
    [State] public EntityRef Owner;
    /// <summary>The unit at which the object is aimed, or none.</summary>
    [State] public EntityRef Target;
    /// <summary>Position of the object in its volley, from 0.</summary>
    [State] public Fp EntityIndex;
    /// <summary>Strength of the equipment skills that the object's hits trigger. 1: full.</summary>
    [State] public Fp EquipmentEffectBonus;
    [State] public FpVec2 FireDirection;
    /// <summary>Position of the owner when the object appeared.</summary>
    [State] public FpVec2 InitPosition;
    /// <summary>Offset from the owner to the point at which the object was aimed.</summary>
    [State] public FpVec2 SkillPosition;

    /// <summary>Screen shake and sound for the players involved.</summary>
    public MMFeedback MMFeedback;

    /// <summary>Further objects that the object fires.</summary>
    public EntityCount entityCount;
}

/// <summary>A skill object to spawn.</summary>
[Record]
public partial struct ProjectileData
{
    /// <summary>Whether the object targets the owner.</summary>
    public bool IsOwnerAsTarget;

    /// <summary>Whether the object doesn't count as a basic attack, even if the object that spawns it does.</summary>
    public bool NoAttackExtend;

    /// <summary>Prototype of the object.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}

/// <summary>The emitter of a skill object, if it has one.</summary>
[Union]
public partial struct EntityCount
{
    [UnscopedRef] public partial ref MultiEntity multiEntity { get; }
}

/// <summary>Fires several shots from one skill object.</summary>
[Record]
public partial struct MultiEntity
{
    /// <summary>With Omni: number of directions in which the object fires.</summary>
    public byte ProjectileCount;

    /// <summary>Whether the positions of the slots lie on the line of flight.</summary>
    public bool IsDirectionOffset;

    /// <summary>Whether shots start at the object, at the position of their slot.</summary>
    public bool IsFixedPosition;

    /// <summary>Whether the shots count as basic attacks.</summary>
    [State] public bool IsOrdinaryAttack;

    /// <summary>Whether shots fly straight to the left or right.</summary>
    public bool IsStraightAhead;

    /// <summary>Slots, one for each shot.</summary>
    public ListOf<MultiEntityData> Datas;

    /// <summary>Objects to fire. Slots refer to them by their position in this list, from 0.</summary>
    public ListOf<AssetRefEntityPrototype> ProjectilePrototype;

    /// <summary>
    /// None: fires slot by slot. Omni: fires in all directions. RocketBarrage: fires rockets in pairs, at the weakest
    /// enemy and at a random one. FirePouredOut: fires at all enemies nearby.
    /// </summary>
    public SpreadType SpreadType;

    [State] public EntityRef Target;
    /// <summary>Number of shots or volleys fired so far. It is also the position of the next slot.</summary>
    [State] public Fp CurIndex;

    /// <summary>Seconds between two shots.</summary>
    public Fp Interval;

    /// <summary>Seconds until the first shot.</summary>
    public Fp StartInterval;

    /// <summary>Seconds until the next shot.</summary>
    [State] public Fp Time;
    [State] public FpVec2 Direction;
}

[Record]
public partial struct MultiEntityData
{
    /// <summary>Position of the object in ProjectilePrototype, from 0.</summary>
    public Fp index;

    /// <summary>Size in which the object is drawn. Below 1: normal.</summary>
    public Fp size;

    /// <summary>Position at which the object starts, for a flight to the right.</summary>
    public FpVec2 pos;
}

/// <summary>Lets an ability target an ally if there is no enemy.</summary>
[Record]
public partial struct SameTeamProjectileData
{
    /// <summary>Whether the ability can target allies.</summary>
    public bool IsEnabled;

    /// <summary>Whether the current cast targets an ally.</summary>
    [State] public bool IsSameTeam;

    /// <summary>Object that is fired at the ally, in place of the ability's own.</summary>
    public AssetRefEntityPrototype SameTeamProjectilePrototype;
}

/// <summary>Screen shake and sound for some players.</summary>
[Record]
public partial struct MMFeedback
{
    /// <summary>Whether the object has such feedback.</summary>
    public bool IsEnabled;

    /// <summary>Whether only the players of the owner and the target get it.</summary>
    public bool IsOwnerAndTargetOnly;

    /// <summary>Units whose players get the feedback.</summary>
    [State] public ListOf<EntityRef> MMFeedbackTargets;

    /// <summary>Distance from the object within which other players get it, too.</summary>
    public Fp Range;
}
