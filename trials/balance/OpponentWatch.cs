using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Counts how often a bot looks broken: how often it neither fights back nor flees under fire, and how often it leaves
/// a fight that it is winning. Slow reactions must not cause that.
/// </summary>
sealed unsafe class OpponentWatch(EntityRef hero)
{
    /// <summary>Ticks between two samples.</summary>
    const int Interval = 30;

    /// <summary>Distance within which heroes take part in a fight.</summary>
    const int FightRange = 7;

    /// <summary>Seconds for which a bot counts as fighting after a hit or a cast.</summary>
    const int FightSeconds = 2;

    Fp lastDistance;

    /// <summary>Number of samples under fire, and of those in which the bot did nothing about it.</summary>
    public int UnderFire { get; private set; }
    public int Idle { get; private set; }

    /// <summary>Number of samples in a fight that the bot's team was winning, and of those in which it left.</summary>
    public int Winning { get; private set; }
    public int Leaving { get; private set; }

    public void Watch(Frame frame)
    {
        if (frame.Tick % Interval != 0) return;
        ref var unit = ref frame.Get<CharacterData>(hero);
        var place = frame.Get<Transform2D>(hero).Position;
        Fp distance = MeasureFight(frame, unit, place, out Fp friendlyHealth, out Fp opposingHealth);
        Fp previousDistance = lastDistance;
        lastDistance = distance;
        if (unit.IsDead || AIUtils.IsHelpless(unit) || opposingHealth == 0) return;

        Fp lastAction = FpMath.Max(unit.AttackingFrame, frame.Get<Abilities>(hero).CurReleaseAbilityFrame);
        bool isFighting = frame.Tick - lastAction < FightSeconds * MatchPlan.TickRate;
        if (frame.Tick - unit.InjuredFrame < Interval)
        {
            UnderFire++;
            if (!isFighting && distance < previousDistance + (Fp)0.25) Idle++;
        }
        var health = unit.BaseStats.Health;
        if (friendlyHealth < 2 * opposingHealth || health.Value < health.MaxValue / 2) return;
        Winning++;
        if (!isFighting && previousDistance > 0 && distance > previousDistance + Fp.Half) Leaving++;
    }

    /// <summary>
    /// Adds up the health of the heroes around the bot. Returns the distance to its nearest opponent, or 0.
    /// </summary>
    Fp MeasureFight(Frame frame, in CharacterData unit, FpVec2 place, out Fp friendlyHealth, out Fp opposingHealth)
    {
        friendlyHealth = 0;
        opposingHealth = 0;
        Fp nearest = 0;
        foreach (var other in frame.With<PlayerData, CharacterData>())
        {
            ref var data = ref frame.Get<CharacterData>(other);
            Fp distance = FpVec2.Distance(place, frame.Get<Transform2D>(other).Position);
            if (data.IsDead || distance > FightRange) continue;
            if (data.TeamID == unit.TeamID) friendlyHealth += data.BaseStats.Health.Value;
            else if (AIUtils.IsVisibleOpponent(frame, hero, other, out _))
            {
                opposingHealth += data.BaseStats.Health.Value;
                nearest = nearest == 0 ? distance : FpMath.Min(nearest, distance);
            }
        }
        return nearest;
    }
}
