/*
 * Collects nothing itself: Update reads the damage gathered in the owner's RefractiveDamage, sends
 * a share of it to the enemies in range, and sets it back to zero so that it is returned once.
 * Init must run first, as it scales the share by level and clears damage left from before.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Returns a share of the damage that the owner takes to the enemies around it.</summary>
public unsafe partial struct RefractiveDamageEffect
{
    const int TicksBetweenFx = 5;

    public void Init(Frame frame, EntityRef owner, int level)
    {
        Owner = owner;
        Value += level * AddPerLevel;
        frame.Get<CharacterData>(owner).RefractiveDamage = 0;
    }

    public void Update(Frame frame, EntityRef owner)
    {
        var unit = frame.Find<CharacterData>(owner);
        if (unit == null || unit->RefractiveDamage == 0) return;
        Apply(frame, owner, unit->TeamID, unit->RefractiveDamage);
        unit->RefractiveDamage = 0;
    }

    void Apply(Frame frame, EntityRef owner, int team, Fp damage)
    {
        var center = frame.Get<Transform2D>(owner).Position;
        // Visuals wait until more than TicksBetweenFx ticks have passed, so at the earliest they
        // show on every sixth tick. Damage doesn't wait.
        bool showsFx = frame.Tick - ApplyTime > TicksBetweenFx;
        IsFxApplied = false;
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, Range))
        {
            var target = hit.Entity;
            var unit = frame.Find<CharacterData>(target);
            if (unit == null || unit->Type is not (UnitType.Hero or UnitType.Minion)
                || !Ability.ValidateTarget(frame, team, BehaviorConditions.EnemyTeam, target)) continue;

            var place = frame.Get<Transform2D>(target).Position;
            var distance = FpVec2.Distance(center, place);
            var amount = Value * damage;
            // Beyond AttenuationRange the share falls in a straight line. With Range 5,
            // AttenuationRange 2 and Attenuation 0.2, a unit at distance 4 gets 0.2 * (5 + 2 - 4)
            // = 0.6 of the amount.
            if (distance > AttenuationRange) amount *= Attenuation * (Range + AttenuationRange - distance);

            var skillObject = new SkillObject
            {
                Target = target, Owner = owner, EquipmentEffectBonus = 0, Position = place
            };
            // Damage is negative, so this drops amounts of 1 or less. The visual can still appear.
            if (amount < -1)
            {
                var damageObject = skillObject with { Source = owner, Damage = amount };
                damageObject.Spawn(frame, ProjectilePrototype);
            }
            if (!showsFx) continue;
            skillObject.Spawn(frame, FxProjectilePrototype);
            IsFxApplied = true;
        }
        // The wait starts only if a visual was spawned, so a tick without enemies in range doesn't
        // delay the next one.
        if (IsFxApplied) ApplyTime = frame.Tick;
    }
}
