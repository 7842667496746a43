using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Settings for spawning a skill object. Values that aren't set come from its prototype.</summary>
/// <example>
/// <c>new SkillObject { Target = enemy, Owner = hero, IsEquipSkill = true }.Spawn(frame, prototype)</c>
/// </example>
public unsafe struct SkillObject()
{
    /// <summary>The unit at which the object is aimed, or none.</summary>
    public EntityRef Target;

    /// <summary>The unit or skill object that gets the credit.</summary>
    public EntityRef Owner;

    /// <summary>The skill object that spawns this one, or none.</summary>
    public EntityRef Source;

    // These are values for the fields of ItemData with the same names, except for two. IsFixedPosition: whether the
    // object appears at the owner's position plus SkillPosition. Direction: the direction in which the object is fired.
    public bool IsOrdinaryAttack, IsEquipSkill, IsPassiveSkill, IsValidForTower, IsFixedPosition;
    public Fp EquipmentEffectBonus = 1;
    public FpVec2 Direction, SkillPosition;
    public int? ItemLevel, AscriptionAbilityLevel;
    public Fp? EntityIndex;

    /// <summary>
    /// Amount by which the object changes health, in place of the prototype's amount. Negative: damage.
    /// </summary>
    public Fp? Damage;

    /// <summary>Position of the object. If null, the object's behaviours choose the position.</summary>
    public FpVec2? Position;

    /// <summary>Whether players get the screen feedback that the prototype may contain.</summary>
    public bool HasFeedback;

    /// <summary>Creates the object. Returns none if the prototype is empty.</summary>
    public readonly EntityRef Spawn(Frame frame, AssetRefEntityPrototype prototype)
    {
        if (prototype.IsNone) return EntityRef.None;
        var entity = frame.Create(prototype);
        SetUp(frame, entity);
        return entity;
    }

    /// <summary>
    /// Sets up an object that has just been created. Does nothing if it has no <see cref="ItemData"/>.
    /// </summary>
    public readonly void SetUp(Frame frame, EntityRef entity)
    {
        var item = frame.Find<ItemData>(entity);
        if (item == null) return;
        if (ItemLevel is { } level) item->ItemLevel = level;
        if (AscriptionAbilityLevel is { } ascription) item->AscriptionAbilityLevel = ascription;
        if (EntityIndex is { } index) item->EntityIndex = index;
        item->IsEquipSkill |= IsEquipSkill;
        item->IsPassiveSkill |= IsPassiveSkill;
        item->Init(frame, entity, Target, Owner, Source, IsOrdinaryAttack, EquipmentEffectBonus,
            Direction, SkillPosition, IsFixedPosition, IsValidForTower);

        if (Damage is { } damage) item->SetDamage(frame, damage);

        var body = frame.Find<Transform2D>(entity);
        if (body != null && Position is { } position) body->Position = position;
        if (HasFeedback && item->MMFeedback.IsEnabled) item->Feedback(frame, entity, Target, Owner);
    }
}
