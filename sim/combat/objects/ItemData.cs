using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A skill object: whatever an ability, a piece of equipment or another skill object sends out to reach units.</summary>
/// <remarks>Any behaviour or effect may destroy the object. That frees its lists, and so ends the loops over them.</remarks>
public unsafe partial struct ItemData
{
    /// <param name="target">the unit aimed at, or none</param>
    /// <param name="owner">who is credited and whose team the object joins: a unit or another skill object</param>
    /// <param name="sourceItemEntity">the skill object that sent this one out, or none</param>
    /// <param name="skillPos">an offset from the owner</param>
    /// <param name="isFixedPosition">the object stands at the owner's place plus the offset</param>
    /// <param name="isValidForTower">towers and bases can be reached without a basic attack</param>
    public void Init(Frame frame, EntityRef entity, EntityRef target, EntityRef owner, EntityRef sourceItemEntity,
        bool isOrdinaryAttack, Fp equipmentEffectBonus, FpVec2 direction = default, FpVec2 skillPos = default,
        bool isFixedPosition = false, bool isValidForTower = false)
    {
        Initialized = Enabled = true;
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
                effect.Init(frame, owner, target, unit->Level, unit->BaseStats.BaseDamage.ModifiedValue, ref this, isOrdinaryAttack);
        }
        var parent = frame.Find<ItemData>(owner);
        if (parent != null) TeamID = parent->TeamID;

        var from = frame.Find<Transform2D>(owner);
        var body = frame.Find<Transform2D>(entity);
        if (from != null)
        {
            InitPosition = from->Position;
            if (body != null) body->Position = isFixedPosition ? from->Position + skillPos : from->Position;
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

    /// <summary>Control breaks off what its owner keeps up. What his gear or his nature has given goes on: a shield has to be taken back.</summary>
    readonly bool IsInterrupted(Frame frame)
    {
        if (IsEquipSkill || IsPassiveSkill) return false;
        var abilities = frame.Find<Abilities>(Owner);
        var unit = frame.Find<CharacterData>(Owner);
        return abilities != null && unit != null
            && unit->PlayerState is PlayerState.Airborne or PlayerState.Stunned
            && abilities->IsInterruptEntity(frame);
    }

    /// <param name="other">who is touched; none = a wall</param>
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
            if (IsOrdinaryAttack && Target.IsNone) continue;
            behavior.OnTrigger(frame, entity, ref this, other, type);
        }
    }

    /// <summary>Lets all effects act on a unit. It may die of them, and the match may end with it.</summary>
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

    /// <summary>Takes back what its effects only lend.</summary>
    public void DeApply(Frame frame, EntityRef target)
    {
        if (frame.Global.Status == GamePlayStatus.Finished) return;
        foreach (ref var effect in frame.Open(Active)) effect.DeApply(frame, target);
    }

    /// <summary>How a skill object ends by its own rules: what it lent its target is taken back first.</summary>
    public void Destroy(Frame frame, EntityRef entity)
    {
        if (!frame.Exists(entity)) return;
        if (frame.Exists(Target)) DeApply(frame, Target);
        frame.Destroy(entity);
    }

    /// <summary>Tells the view on whom the object's feedback plays.</summary>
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
            foreach (ref readonly var hit in Ability.Around(frame, entity, MMFeedback.Range))
                if (frame.Exists(hit.Entity)) targets.Add(hit.Entity);
        }
        frame.Events.PlayMMFeedback(entity);
    }

    /// <summary>The order for an object that this one sends out: it works for the same owner.</summary>
    public readonly SkillObject Successor(Frame frame, EntityRef entity, EntityRef target, bool isOwnerAsTarget = false)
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

    /// <summary>Towers and bases are reached by basic attacks and by what is meant for them.</summary>
    public readonly bool CanReach(UnitType type) =>
        type is not (UnitType.Tower or UnitType.Base) || IsOrdinaryAttack || IsValidForTower;

    /// <summary>By how many levels the effects have grown.</summary>
    public readonly int EffectLevel(int ownerLevel) =>
        ItemLevel != -1 ? ItemLevel - 1 : AscriptionAbilityLevel != -1 ? AscriptionAbilityLevel - 1 : ownerLevel;

    /// <summary>Sets what each change of health amounts to: negative = damage.</summary>
    public readonly void SetDamage(Frame frame, Fp value)
    {
        foreach (ref var effect in frame.Open(Active))
            if (effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Health) effect.Stats.Value = value;
    }
}
