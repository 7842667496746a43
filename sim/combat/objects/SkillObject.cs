using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>An order to send out one skill object. What is left out stays as its prototype has it.</summary>
/// <example><c>new SkillObject { Target = foe, Owner = hero, IsEquipSkill = true }.Spawn(frame, prototype)</c></example>
public unsafe struct SkillObject()
{
    /// <summary>The unit aimed at; a rule whose prototype says "owner as target" gives the owner.</summary>
    public EntityRef Target;

    /// <summary>Who is credited: a unit or a skill object.</summary>
    public EntityRef Owner;

    /// <summary>The skill object that sends this one out, or none.</summary>
    public EntityRef Source;

    public bool IsOrdinaryAttack, IsEquipSkill, IsPassiveSkill, IsValidForTower, IsFixedPosition;
    public Fp EquipmentEffectBonus = 1;
    public FpVec2 Direction, SkillPosition;
    public int? ItemLevel, AscriptionAbilityLevel;
    public Fp? EntityIndex;

    /// <summary>What each of its changes of health amounts to, whatever the prototype says: negative = damage.</summary>
    public Fp? Damage;

    /// <summary>Where it is put after its behaviours have begun; null = it stays where they began.</summary>
    public FpVec2? Position;

    /// <summary>Plays its feedback in the view, if it has any.</summary>
    public bool HasFeedback;

    /// <summary>Gives none for an empty prototype.</summary>
    public readonly EntityRef Spawn(Frame frame, AssetRefEntityPrototype prototype)
    {
        if (prototype.IsNone) return EntityRef.None;
        var entity = frame.Create(prototype);
        SetUp(frame, entity);
        return entity;
    }

    /// <summary>Sets up an object that has just been created. Whatever carries no <see cref="ItemData"/> is left as it is.</summary>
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
