using Velmora.Engine;

namespace Velmora.Sim;

// Orders for the bots of a team. They hunt enemies if they are much stronger, retreat if they are much weaker, and
// avoid towers.
public sealed unsafe partial class AISystem
{
    /// <summary>Ticks after an attack in which a tower still counts as attacking.</summary>
    const int RecentAttack = 60;

    /// <summary>
    /// A team is much weaker if its strength, divided by the enemy's strength, is below a random factor between these
    /// two values.
    /// </summary>
    static readonly Fp MinFactor = (Fp)0.2, MaxFactor = Fp.FromRaw(21845);      // a third

    /// <summary>Distance to the enemy above which this factor is reduced.</summary>
    static readonly Fp CloseDistance = 5;

    /// <summary>Orders the bots near the largest fight to hunt an enemy or to retreat.</summary>
    public static void GankAI(Frame frame)
    {
        if (!GetGankCentralHero(frame, 0, out var leftHero) || !GetGankCentralHero(frame, 1, out var rightHero)) return;
        GankCommand(frame, leftHero);
        GankCommand(frame, rightHero);
    }

    /// <summary>
    /// Finds the hero of a team that is surrounded by the most enemy heroes. If there are several, returns the first
    /// one.
    /// </summary>
    static bool GetGankCentralHero(Frame frame, Fp team, out EntityRef center)
    {
        center = default;
        int max = 0;
        foreach (var hero in frame.With<PlayerData, CharacterData, AiConfig, Transform2D>())
        {
            ref var unit = ref frame.Get<CharacterData>(hero);
            if (unit.TeamID != team || unit.IsDead) continue;
            int opponents = 0;
            foreach (ref readonly var hit in Ability.FindAround(frame, hero, AIUtils.Sight))
                if (IsLivingHero(frame, hit.Entity, out var other) && other->TeamID != unit.TeamID) opponents++;
            if (opponents <= max) continue;
            max = opponents;
            center = hero;
        }
        return max > 0;
    }

    static bool IsLivingHero(Frame frame, EntityRef entity, out CharacterData* unit)
    {
        unit = frame.Find<CharacterData>(entity);
        return unit != null && unit->Type == UnitType.Hero && !unit->IsDead && frame.Has<PlayerData>(entity);
    }

    /// <summary>Orders the bots around a hero to hunt an enemy or to retreat, if one side is much stronger.</summary>
    static void GankCommand(Frame frame, EntityRef hero)
    {
        ref var bot = ref frame.Get<AiConfig>(hero);
        GetDangerValue(frame, hero, ref bot, out Fp opponentStrength, out Fp teamStrength, out var target);
        if (opponentStrength == 0 || teamStrength == 0 || bot.GankTeam.IsNone) return;
        Fp factor = frame.Random.Next(MinFactor, MaxFactor);
        if (frame.Has<Transform2D>(target))
        {
            var place = frame.Get<Transform2D>(hero).Position;
            Fp distance = FpVec2.Distance(place, frame.Get<Transform2D>(target).Position);
            if (distance > CloseDistance) factor *= CloseDistance / distance;
        }
        foreach (var member in frame.Open(bot.GankTeam))
        {
            if (!frame.Has<HFSMAgent>(member)) continue;
            if (teamStrength < factor * opponentStrength) HFSM.TriggerEvent(frame, member, "OnCollectiveRetreat");
            else if (opponentStrength < factor * teamStrength)
            {
                BotBrain.SetTarget(frame, member, target);
                HFSM.TriggerEvent(frame, member, "OnGank");
            }
        }
    }

    /// <summary>
    /// Estimates the strength of both teams around a hero. Also finds the enemy hero with the least health there.
    /// </summary>
    static void GetDangerValue(Frame frame, EntityRef hero, ref AiConfig bot, out Fp opponentStrength,
        out Fp teamStrength, out EntityRef target)
    {
        opponentStrength = 0;
        teamStrength = 0;
        target = default;
        int team = frame.Get<CharacterData>(hero).TeamID;
        var hits = Ability.FindAround(frame, hero, AIUtils.Sight);
        bool hasOpponent = false;
        foreach (ref readonly var hit in hits)
            hasOpponent |= IsLivingHero(frame, hit.Entity, out var other) && other->TeamID != team;
        if (!hasOpponent || frame.Assets.Find(bot.AiHeroConfig) is not { } table) return;

        var teamMates = frame.Open(bot.GankTeam);
        teamMates.Clear();
        Fp minHealth = 100_000;
        foreach (ref readonly var hit in hits)
        {
            if (!IsLivingHero(frame, hit.Entity, out var unit)) continue;
            ref var health = ref unit->BaseStats.Health;
            Fp healthShare = Fp.SafeDiv(health.Value, health.MaxValue);
            Fp strength = AIUtils.FightDamage(frame, hit.Entity, table, onlyLearned: true) * healthShare;
            if (unit->TeamID == team)
            {
                if (!bot.GankTeam.IsNone) teamMates.Add(hit.Entity);
                teamStrength += strength;
                continue;
            }
            opponentStrength += strength;
            if (health.Value >= minHealth) continue;
            minHealth = (int)health.Value;
            target = hit.Entity;
        }
    }

    /// <summary>
    /// Orders bots away from towers that are attacking them, and from towers that no minions are attacking.
    /// </summary>
    static void AvoidAttackTowerAI(Frame frame)
    {
        foreach (var tower in frame.With<Transform2D, CharacterData, Abilities>())
        {
            ref var unit = ref frame.Get<CharacterData>(tower);
            if (unit.Type is not (UnitType.Tower or UnitType.Base) || unit.IsDead) continue;
            var hits = Ability.FindAround(frame, tower, AIUtils.TowerRange(frame, tower) + 1);
            bool hasCover = false;
            foreach (ref readonly var hit in hits)
                hasCover |= IsLivingOpponent(frame, unit, hit.Entity, UnitType.Minion);
            if (frame.Tick - unit.AttackingFrame < RecentAttack) Warn(frame, unit, unit.AttackingTarget);
            if (hasCover) continue;
            foreach (ref readonly var hit in hits)
                if (IsLivingOpponent(frame, unit, hit.Entity, UnitType.Hero)) Warn(frame, unit, hit.Entity);
        }
    }

    static bool IsLivingOpponent(Frame frame, in CharacterData tower, EntityRef entity, UnitType type)
    {
        var unit = frame.Find<CharacterData>(entity);
        return unit != null && unit->Type == type && unit->TeamID != tower.TeamID && !unit->IsDead;
    }

    /// <summary>Makes a bot avoid a tower, unless the tower is almost destroyed.</summary>
    static void Warn(Frame frame, in CharacterData tower, EntityRef hero)
    {
        if (!frame.Has<HFSMAgent>(hero) || !frame.Has<CharacterData>(hero)) return;
        if (tower.BaseStats.Health.Value < frame.Get<CharacterData>(hero).BaseStats.Health.Value / 3) return;
        BotBrain.SetDefendTime(frame, hero, frame.Random.Next(1, 3));
        HFSM.TriggerEvent(frame, hero, "OnAvoidAttackTower");
    }
}
