/*
 * Forwards each stage in the life of a skill object's effect to the one union member that Field
 * selects. Init scales the values by level, Apply acts on a hit, Update advances effects that run
 * over time, and DeApply takes a change back. An effect without a case in a stage does nothing
 * there. Chain and Mark need both Apply and Update, because Apply stores the target that Update
 * then works on.
 */
using Velmora.Engine;

namespace Velmora.Sim;

// Calls the methods of the effect that the union contains.
public partial struct EffectData
{
    public void Init(Frame frame, EntityRef owner, EntityRef target, int ownerLevel, Fp baseDamage, ref ItemData item,
        bool isOrdinaryAttack)
    {
        int level = item.EffectLevel(ownerLevel);
        switch (Field)
        {
            case STATS: Stats.Init(frame, owner, target, level, baseDamage, isOrdinaryAttack); break;
            // Force has its level scaling here instead of in a method. It adds to the stored
            // Intensity, so a second Init would add the levels again.
            case FORCE: Force.Intensity += level * Force.AddPerLevel; break;
            case CRITICALHIT: CriticalHit.Init(frame, owner); break;
            case MARK: Mark.Init(); break;
            case BONUSOFENEMYUNITSINRANGE: BonusOfEnemyUnitsInRange.Init(frame, owner, ref item); break;
            case REFRACTIVEDAMAGE: RefractiveDamage.Init(frame, owner, level); break;
        }
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        switch (Field)
        {
            case STATS: Stats.Update(frame); break;
            case CHAIN: Chain.Update(frame, entity, ref item); break;
            // This can destroy the entity, once the mark has run out, was removed or belongs to
            // another object.
            case MARK: Mark.Update(frame, entity); break;
            // Refractive damage has no case in Apply, since it responds to damage its owner takes
            // and not to hits by the object.
            case REFRACTIVEDAMAGE: RefractiveDamage.Update(frame, item.Owner); break;
        }
    }

    public void Apply(Frame frame, EntityRef target, EntityRef owner, in ItemData item, EntityRef itemEntity)
    {
        switch (Field)
        {
            case STATS: Stats.Apply(frame, target, owner, item); break;
            case FORCE: Force.Apply(frame, target, owner, item); break;
            case AIRBORNE: Airborne.Apply(frame, target, owner); break;
            case SPURTING: Spurting.Apply(frame, target, owner, item); break;
            case STUNNED: Stunned.Apply(frame, target, owner); break;
            case STRIKE: Strike.Apply(frame, target); break;
            case CRITICALHIT: CriticalHit.Apply(frame, target, owner); break;
            case STRENGTHENABILITY: StrengthenAbility.Apply(frame, target); break;
            case CHAIN: Chain.Apply(frame, target, owner); break;
            case PLAYERSTATEEFFECT: PlayerStateEffect.Apply(frame, target); break;
            case ADDITIONALDAMAGE: AdditionalDamage.Apply(frame, target); break;
            case MARK: Mark.Apply(frame, target, owner, itemEntity); break;
            case TRIGGERMARK: TriggerMark.Apply(frame, target, owner, item); break;
            case RESETCD: ResetCD.Apply(frame, target); break;
            case APPLYTIMEDDESTROY: ApplyTimedDestroy.Apply(frame, target); break;
            // Gets the entity instead of the item, because it writes to another effect in the
            // item's list and item is read-only here.
            case BONUSOFENEMYUNITSINRANGE: BonusOfEnemyUnitsInRange.Apply(frame, owner, itemEntity); break;
            case TRIGGERABILITY: TriggerAbility.Apply(frame, owner, itemEntity); break;
            case SECONDFORM: SecondForm.Apply(frame, owner); break;
        }
    }

    /// <summary>Undoes the effect's change, if the change is temporary.</summary>
    public void DeApply(Frame frame, EntityRef target)
    {
        // Stats.DeApply checks the Restore flag itself, so changes without that flag stay.
        if (Field == STATS) Stats.DeApply(frame, target);
    }
}
