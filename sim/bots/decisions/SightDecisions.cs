using Velmora.Engine;
using Velmora.Running;

namespace Velmora.Sim;

/// <summary>
/// Whether the bot reacts in this tick, which it does a few times a second. Other decisions can depend on this one, so
/// that the bot doesn't make them in every tick.
/// </summary>
public sealed class CheckReactionTime : BotDecision
{
    /// <summary>Minimum and maximum reaction time, in ticks. Data files use these names, which lack an e.</summary>
    public int MinReactionTim = 14, MaxReactionTim = 30;

    public override bool Decide(Frame frame, EntityRef entity) =>
        AIUtils.CheckReactionTime(frame, entity, MinReactionTim, MaxReactionTim);
}

/// <summary>
/// Whether the bot has reacted a moment ago. Slow bots miss most of what happens between two of their decisions.
/// </summary>
public sealed unsafe class IsAlert : BotDecision
{
    /// <summary>Maximum number of ticks since the last reaction. All bots that react quickly stay below it.</summary>
    const int Moment = 30;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        var bot = frame.Find<AiConfig>(entity);
        return bot != null && frame.Tick - bot->FrameNumber <= Moment;
    }
}

/// <summary>Whether no enemy hero is near.</summary>
public sealed unsafe class NoEnemyHeroAround : BotDecision
{
    /// <summary>Distance within which an enemy hero counts, in units.</summary>
    public Fp Radius = 3;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, Radius))
        {
            if (!frame.Has<PlayerData>(hit.Entity)) continue;
            var other = frame.Find<CharacterData>(hit.Entity);
            if (other != null && other->TeamID != unit->TeamID) return false;
        }
        return true;
    }
}

/// <summary>Whether the bot sees an enemy.</summary>
[PartnerApi]
public sealed unsafe class HasEnemyInSight : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, AIUtils.Sight))
            if (AIUtils.IsVisibleOpponent(frame, entity, hit.Entity, out _)) return true;
        return false;
    }
}

/// <summary>Whether a team mate stands too close.</summary>
public sealed class IsCrowded : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity) =>
        frame.Has<CharacterData>(entity) && AIUtils.GetSeparation(frame, entity) != FpVec2.Zero;
}

/// <summary>
/// Whether a player has called the bot to a place that it hasn't reached yet, and no enemy hero is near.
/// </summary>
public sealed class IsCalled : BotDecision
{
    /// <summary>Distance of an enemy hero within which the bot ignores the call.</summary>
    const int FightDistance = 6;

    /// <summary>Distance from the place within which the bot has arrived, in units.</summary>
    public Fp Range = 6;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        int team = frame.Has<CharacterData>(entity) ? frame.Get<CharacterData>(entity).TeamID : -1;
        if (team is not (0 or 1)) return false;
        var call = frame.Global.Calls[team];
        if (call.Until <= frame.Global.GameTime) return false;
        var place = frame.Get<Transform2D>(entity).Position;
        return AIUtils.GetWalkingDistance(frame, place, call.Place) >= Range
            && !AIUtils.IsThereEnemyHero(frame, entity, FightDistance);
    }
}

/// <summary>
/// Whether this is a one-on-one match. In such a match, a retreat doesn't help, because there are no team mates.
/// </summary>
public sealed class IsDuel : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity) => frame.Config.TeamSize == 1;
}

/// <summary>Whether the enemies nearby are much stronger than the allies nearby.</summary>
public sealed unsafe class HasDanger : BotDecision
{
    /// <summary>Strength of the allies in relation to the enemies below which the bot is in danger.</summary>
    static readonly Fp DangerRatio = (Fp)0.6;

    /// <summary>Distance within which enemies count, in units.</summary>
    public Fp Range = 7;

    /// <summary>
    /// Distance within which allies count, in units. Choose a larger value than Range if allies can arrive in time to
    /// help. 0: the same as Range.
    /// </summary>
    public Fp Company;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        EstimateStrength(frame, entity, entity, Range, out Fp teamStrength, out Fp opponentStrength);
        if (Company > Range && opponentStrength > 0)
            EstimateStrength(frame, entity, entity, Company, out teamStrength, out _);
        return teamStrength < opponentStrength * DangerRatio;
    }

    /// <summary>
    /// Scale of the strength values. Decisions only compare ratios, but without it they would be rounded differently.
    /// </summary>
    static readonly Fp StrengthScale = Fp.FromRaw(19880);

    /// <summary>
    /// Estimates the strength of the heroes around an entity, for the bot's team and the enemy. Both are 0 if the bot
    /// is dead, in the air or stunned.
    /// </summary>
    internal static void EstimateStrength(Frame frame, EntityRef entity, EntityRef center, Fp range,
        out Fp teamStrength, out Fp opponentStrength)
    {
        teamStrength = 0;
        opponentStrength = 0;
        if (!frame.Has<CharacterData>(entity) || !frame.Has<AiConfig>(entity)) return;
        ref var unit = ref frame.Get<CharacterData>(entity);
        if (AIUtils.IsHelpless(unit)) return;
        if (frame.Assets.Find(frame.Get<AiConfig>(entity).AiHeroConfig) is not { } table) return;
        foreach (ref readonly var hit in Ability.FindAround(frame, center, range))
        {
            var other = frame.Find<CharacterData>(hit.Entity);
            if (other == null || other->IsDead || other->Invisible.IsInvisible || !frame.Has<PlayerData>(hit.Entity))
                continue;
            Fp strength = AIUtils.FightDamage(frame, hit.Entity, table, onlyLearned: false) * StrengthScale
                * Fp.SafeDiv(other->BaseStats.Health.Value, other->BaseStats.Health.MaxValue);
            if (other->TeamID == unit.TeamID) teamStrength += strength;
            else opponentStrength += strength;
        }
    }
}

/// <summary>
/// Whether the bot should chase an enemy hero nearby: its team isn't stronger, and no tower protects the hero. This
/// hero becomes the bot's target.
/// </summary>
public sealed unsafe class HasPrey : BotDecision
{
    /// <summary>Distance within which heroes count, in units.</summary>
    public Fp Range = 9;

    /// <summary>Strength that the bot's team needs, relative to the enemy's.</summary>
    public Fp Odds = 1;

    public override bool Decide(Frame frame, EntityRef entity) => ChoosePrey(frame, entity, entity, Range, Odds);

    /// <summary>Makes the weakest enemy hero the bot's target, unless the bot shouldn't chase any.</summary>
    /// <param name="center">entity around which to search</param>
    /// <returns>whether the bot has a target</returns>
    internal static bool ChoosePrey(Frame frame, EntityRef entity, EntityRef center, Fp range, Fp odds)
    {
        HasDanger.EstimateStrength(frame, entity, center, range, out Fp teamStrength, out Fp opponentStrength);
        if (opponentStrength == 0 || teamStrength < opponentStrength * odds) return false;
        EntityRef prey = default;
        Fp minHealth = Fp.Max;
        foreach (ref readonly var hit in Ability.FindAround(frame, center, range))
        {
            if (!AIUtils.IsVisibleOpponent(frame, entity, hit.Entity, out var opponent)) continue;
            if (opponent->Type != UnitType.Hero || opponent->BaseStats.Health.Value >= minHealth) continue;
            if (IsCovered(frame, opponent->TeamID, frame.Get<Transform2D>(hit.Entity).Position)) continue;
            prey = hit.Entity;
            minHealth = opponent->BaseStats.Health.Value;
        }
        if (prey.IsNone) return false;
        BotBrain.SetTarget(frame, entity, prey);
        return true;
    }

    /// <summary>Whether a tower or palace of the team protects a place.</summary>
    static bool IsCovered(Frame frame, int team, FpVec2 place)
    {
        foreach (var tower in frame.With<Transform2D, CharacterData, TowerData>())
        {
            ref var unit = ref frame.Get<CharacterData>(tower);
            if (unit.TeamID != team || unit.IsDead) continue;
            Fp distance = FpVec2.Distance(place, frame.Get<Transform2D>(tower).Position);
            if (distance < AIUtils.TowerRange(frame, tower) + 1) return true;
        }
        return false;
    }
}

/// <summary>
/// Whether a player of the bot's team is in a fight nearby, and the bot can help to win it. The weakest enemy there
/// becomes the bot's target.
/// </summary>
public sealed unsafe class HasPlayerInNeed : BotDecision
{
    /// <summary>Ticks after a hit in which a player counts as fighting.</summary>
    const int RecentTicks = 60;

    /// <summary>Distance from the player within which other heroes take part in the fight.</summary>
    const int FightRange = 7;

    /// <summary>Distance within which players count, in units.</summary>
    public Fp Range = 14;

    /// <summary>
    /// Strength of the bot's team in this fight, relative to the enemy's. If the team is weaker than this, the bot
    /// doesn't help, because the fight is lost.
    /// </summary>
    public Fp Odds = (Fp)0.45;

    /// <summary>
    /// If the team's relative strength is at least this, the bot doesn't help, because the fight is won.
    /// </summary>
    public Fp Enough = (Fp)1.5;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity)) return false;
        int team = frame.Get<CharacterData>(entity).TeamID;
        foreach (var player in frame.With<PlayerData, CharacterData, Transform2D>())
        {
            ref var unit = ref frame.Get<CharacterData>(player);
            if (frame.Get<PlayerData>(player).AITakeover || unit.TeamID != team || unit.IsDead) continue;
            var lastFight = Math.Max(unit.AttackingHeroFrame, unit.InjuredFrame);
            if (frame.Tick - lastFight >= RecentTicks) continue;
            var place = frame.Get<Transform2D>(player).Position;
            if (FpVec2.Distance(place, frame.Get<Transform2D>(entity).Position) > Range) continue;
            HasDanger.EstimateStrength(frame, entity, player, FightRange, out Fp teamStrength, out Fp opponentStrength);
            if (teamStrength < opponentStrength * Enough && HasPrey.ChoosePrey(frame, entity, player, FightRange, Odds))
                return true;
        }
        return false;
    }
}
