using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Uses an ability on the best target in range.</summary>
public sealed unsafe class AttackClosestEnemy : BotAction
{
    /// <summary>If the target has less than this share of its health, the bot always attacks it.</summary>
    static readonly Fp LastHitHealth = (Fp)0.1;

    /// <summary>Probability that the bot attacks a minion instead of the target.</summary>
    static readonly Fp MinionChance = (Fp)0.25;

    /// <summary>The ability to use.</summary>
    public AbilityType AbilityType = AbilityType.Attack;

    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<Abilities>(entity) || !frame.Has<AiConfig>(entity)) return;
        var ability = frame.Get<Abilities>(entity).GetAbility(frame, AbilityType);
        Fp range = AIUtils.RangeOf(ability);
        if (range == 0) return;
        bool isSupport = ability->Data.Field == AbilityData.RANGESKILL && ability->Data.RangeSkill.IsSameTeam;
        int team = frame.Get<CharacterData>(entity).TeamID;

        var units = frame.Scratch.EntityRefs;
        units.Clear();
        var hits = Ability.FindAround(frame, entity, range);
        if (hits.Length == 0) return;
        var teams = isSupport ? BehaviorConditions.SameTeam : BehaviorConditions.EnemyTeam;
        foreach (ref readonly var hit in hits)
            if (Ability.ValidateTarget(frame, team, teams, hit.Entity)) units.Add(hit.Entity);

        ref var bot = ref frame.Get<AiConfig>(entity);
        bot.Input.Clear();
        var target = FindBestTarget(frame, units, AbilityType == AbilityType.Attack);
        if (target.IsNone)
        {
            // The second cast of the third skill needs no target.
            if (AbilityType == AbilityType.Skill_3_Strengthen) bot.Input.skillId = 3;
            return;
        }
        var skill = AbilityType == AbilityType.Skill_3_Strengthen ? AbilityType.Skill_3 : AbilityType;
        var offset = frame.Get<Transform2D>(target).Position - frame.Get<Transform2D>(entity).Position;
        AIUtils.Cast(ref bot.Input, skill, offset);
        ref var health = ref frame.Get<CharacterData>(target).BaseStats.Health;
        if (AbilityType != AbilityType.Attack || health.Value < health.MaxValue * LastHitHealth) return;
        if (frame.Random.Next(Fp.Zero, 1) < MinionChance) bot.Input.IsAttackMinion = 1;
    }

    /// <summary>
    /// Returns a building if there is one, else the nearest hero, else the nearest unit. The list must be sorted by
    /// distance.
    /// </summary>
    static EntityRef FindBestTarget(Frame frame, List<EntityRef> units, bool withBuildings)
    {
        EntityRef hero = default, other = default;
        foreach (var unit in units)
        {
            var type = frame.Get<CharacterData>(unit).Type;
            if (type is UnitType.Tower or UnitType.Base)
            {
                if (withBuildings) return unit;
            }
            else if (type == UnitType.Hero) hero = hero.IsNone ? unit : hero;
            else if (other.IsNone) other = unit;
        }
        return hero.IsNone ? other : hero;
    }
}
