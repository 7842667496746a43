using Velmora.Engine;

namespace Velmora.Sim;

// A skill object is anything that an ability, equipment or another skill object spawns to affect units. Any behaviour
// or effect can destroy the object. This empties the object's lists, so loops over these lists end.
public unsafe partial struct ItemData
{
    /// <summary>Sets up a new object with its effects and behaviours.</summary>
    /// <param name="target">unit aimed at, or none</param>
    /// <param name="owner">unit or skill object that gets the credit and determines the team</param>
    /// <param name="sourceItemEntity">skill object that has spawned this one, or none</param>
    /// <param name="skillPos">offset from the owner</param>
    /// <param name="isFixedPosition">
    /// whether the object is placed at the owner's position plus <paramref name="skillPos"/>
    /// </param>
    /// <param name="isValidForTower">whether it affects towers and palaces even if it isn't a basic attack</param>
    public void Init(Frame frame, EntityRef entity, EntityRef target, EntityRef owner, EntityRef sourceItemEntity,
        bool isOrdinaryAttack, Fp equipmentEffectBonus, FpVec2 direction = default, FpVec2 skillPos = default,
        bool isFixedPosition = false, bool isValidForTower = false)
    {
        Initialized = true;
        Enabled = true;
        IsOrdinaryAttack = isOrdinaryAttack;
        IsValidForTower = isValidForTower;
        EquipmentEffectBonus = equipmentEffectBonus;
        SkillPosition = skillPos;
        Owner = owner;
        Target = target;
        FireDirection = direction;

        var collider = frame.Find<PhysicsCollider2D>(entity);
        if (collider != null) collider->Reports = ContactReports.Enter | ContactReports.Stay;

        var unit = frame.Find<CharacterData>(owner);
        if (unit != null)
        {
            TeamID = unit->TeamID;
            foreach (ref var effect in frame.Open(Active))
                effect.Init(frame, owner, target, unit->Level, unit->BaseStats.BaseDamage.ModifiedViewValue, ref this,
                    isOrdinaryAttack);
        }
        var parent = frame.Find<ItemData>(owner);
        if (parent != null) TeamID = parent->TeamID;

        var ownerBody = frame.Find<Transform2D>(owner);
        var body = frame.Find<Transform2D>(entity);
        if (ownerBody != null)
        {
            InitPosition = ownerBody->Position;
            if (body != null) body->Position = isFixedPosition ? ownerBody->Position + skillPos : ownerBody->Position;
        }

        if (BehaviorData.IsNone) return;
        foreach (ref var behavior in frame.Open(BehaviorData))
            behavior.Init(frame, entity, ref this, target, owner, sourceItemEntity, direction, skillPos);
        entityCount.Init(target, isOrdinaryAttack, direction);
        frame.Events.PlayAudioEffect(entity, SfxOnCreate);
    }

    public void Update(Frame frame, EntityRef entity)
    {
        if (frame.Global.Status == GamePlayStatus.Finished || !Enabled) return;
        if (IsInterrupted(frame))
        {
            frame.Events.StopSound(Owner);
            frame.Destroy(entity);
            return;
        }

        entityCount.Update(frame, entity, ref this);
        foreach (ref var behavior in frame.Open(BehaviorData)) behavior.Update(frame, entity, ref this);
        foreach (ref var effect in frame.Open(Active)) effect.Update(frame, entity, ref this);
    }

    /// <summary>
    /// Whether the object ends because its owner has been stunned or knocked up. Objects of equipment and passives
    /// don't end, because their shields would stay on the owner.
    /// </summary>
    readonly bool IsInterrupted(Frame frame)
    {
        if (IsEquipSkill || IsPassiveSkill) return false;
        var abilities = frame.Find<Abilities>(Owner);
        var unit = frame.Find<CharacterData>(Owner);
        return abilities != null && unit != null
            && unit->PlayerState is PlayerState.Airborne or PlayerState.Stunned
            && abilities->IsInterruptEntity(frame);
    }

    /// <summary>Called when the object touches a unit or a wall.</summary>
    /// <param name="other">the unit; none: a wall</param>
    public void OnTrigger(Frame frame, EntityRef entity, EntityRef other, CollisionType type)
    {
        if (!Enabled) return;
        var unit = frame.Find<CharacterData>(other);
        if (unit != null)
        {
            if (unit->PlayerState == PlayerState.Disappear) return;
            if (unit->IsDead && !(unit->Type == UnitType.Tower && IsValidForTower)) return;
        }
        foreach (ref var behavior in frame.Open(BehaviorData))
        {
            if (IsOrdinaryAttack && Target.IsNone) continue;            // without a target, the attack hits nobody
            behavior.OnTrigger(frame, entity, ref this, other, type);
        }
    }

    /// <summary>Applies all effects to a unit. This can kill it and end the match.</summary>
    public void Apply(Frame frame, EntityRef target, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit != null && !CanReach(unit->Type)) return;
        foreach (ref var effect in frame.Open(Active))
        {
            if (frame.Global.Status == GamePlayStatus.Finished) return;
            effect.Apply(frame, target, Owner, this, entity);
        }
    }

    /// <summary>Undoes the temporary changes of the effects.</summary>
    public void DeApply(Frame frame, EntityRef target)
    {
        if (frame.Global.Status == GamePlayStatus.Finished) return;
        foreach (ref var effect in frame.Open(Active)) effect.DeApply(frame, target);
    }

    /// <summary>Destroys the object after undoing its temporary changes to the target.</summary>
    public void Destroy(Frame frame, EntityRef entity)
    {
        if (!frame.Exists(entity)) return;
        if (frame.Exists(Target)) DeApply(frame, Target);
        frame.Destroy(entity);
    }

    /// <summary>Reports which players get the object's screen feedback.</summary>
    public void Feedback(Frame frame, EntityRef entity, EntityRef target, EntityRef owner)
    {
        var targets = frame.Open(MMFeedback.MMFeedbackTargets);
        targets.Clear();
        targets.Add(owner);
        if (MMFeedback.IsOwnerAndTargetOnly)
        {
            targets.Add(target);
        }
        else if (MMFeedback.Range > 0)
        {
            foreach (ref readonly var hit in Ability.FindAround(frame, entity, MMFeedback.Range))
                if (frame.Exists(hit.Entity)) targets.Add(hit.Entity);
        }
        frame.Events.PlayMMFeedback(entity);
    }

    /// <summary>Returns the settings for an object that this one spawns. Both objects have the same owner.</summary>
    public readonly SkillObject CreateSpawnSettings(Frame frame, EntityRef entity, EntityRef target,
        bool isOwnerAsTarget = false)
    {
        var owner = frame.Exists(Owner) ? Owner : entity;
        return new()
        {
            Target = isOwnerAsTarget ? owner : target,
            Owner = owner,
            Source = entity,
            IsOrdinaryAttack = IsOrdinaryAttack,
            EquipmentEffectBonus = EquipmentEffectBonus,
            ItemLevel = ItemLevel,
            HasFeedback = true,
        };
    }

    /// <summary>
    /// Whether the object affects this type of unit. Only basic attacks and objects with <see cref="IsValidForTower"/>
    /// affect towers and palaces.
    /// </summary>
    public readonly bool CanReach(UnitType type) =>
        type is not (UnitType.Tower or UnitType.Base) || IsOrdinaryAttack || IsValidForTower;

    /// <summary>Returns the number of levels above the first with which the effects grow.</summary>
    public readonly int EffectLevel(int ownerLevel)
    {
        if (ItemLevel != -1) return ItemLevel - 1;
        return AscriptionAbilityLevel != -1 ? AscriptionAbilityLevel - 1 : ownerLevel;
    }

    /// <summary>Sets the amount of all changes of health. Negative: damage.</summary>
    public readonly void SetDamage(Frame frame, Fp value)
    {
        foreach (ref var effect in frame.Open(Active))
            if (effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Health) effect.Stats.Value = value;
    }
}
