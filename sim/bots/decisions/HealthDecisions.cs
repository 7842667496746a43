using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Whether the bot has little health left.</summary>
public sealed unsafe class InDanger : BotDecision
{
    /// <summary>Share of its health up to which the bot is in danger.</summary>
    public Fp HealthThreshold = Fp.Half;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        return unit != null && !AIUtils.IsHelpless(*unit)
            && unit->BaseStats.Health.ModifiedValue <= unit->BaseStats.Health.MaxValue * HealthThreshold;
    }
}

/// <summary>Whether the bot is recalling to its base.</summary>
public sealed unsafe class InBackToCity : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        return unit != null && !AIUtils.IsHelpless(*unit) && unit->IsBackToCity;
    }
}

/// <summary>
/// Whether the bot should go home: by recall if no enemy is near, or on foot if the enemies are stronger.
/// </summary>
public sealed unsafe class HasBackToCity : BotDecision
{
    /// <summary>Distance from home up to which the bot doesn't recall.</summary>
    static readonly Fp FarFromHome = 14;

    /// <summary>Share of its health below which the bot walks home, even if there are no enemies.</summary>
    static readonly Fp NearlyDead = Fp.FromRaw(1965);             // 3 %

    /// <summary>Share of its health above which the bot stays.</summary>
    public Fp HealthThreshold = (Fp)0.2;

    /// <summary>Distance within which enemies count, in units.</summary>
    public Fp Range = 10;

    /// <summary>"SendBackToCity" asks whether to recall, any other value whether to walk home.</summary>
    public BackToCityType BackToCityType = BackToCityType.SendBackToCity;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<PlayerData>(entity)) return false;
        ref var unit = ref frame.Get<CharacterData>(entity);
        ref var health = ref unit.BaseStats.Health;
        if (AIUtils.IsHelpless(unit) || health.ModifiedValue > health.MaxValue * HealthThreshold) return false;
        int opponents = 0;
        Fp opponentHealth = 0;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, Range))
            if (AIUtils.IsVisibleOpponent(frame, entity, hit.Entity, out var opponent)
                && opponent->Type == UnitType.Hero)
            {
                opponents++;
                opponentHealth += opponent->BaseStats.Health.ModifiedValue;
            }
        if (BackToCityType == BackToCityType.SendBackToCity)
        {
            var place = frame.Get<Transform2D>(entity).Position;
            return opponents == 0 && FpVec2.Distance(place, AIUtils.SpawnPoint(frame, entity)) > FarFromHome;
        }
        return opponents >= 2 && opponentHealth > health.ModifiedValue || health.Value < health.MaxValue * NearlyDead;
    }
}

/// <summary>Whether the recovery ability is ready, and the bot has little enough health to use it.</summary>
public sealed unsafe class HasRecovery : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<Abilities>(entity)) return false;
        ref var unit = ref frame.Get<CharacterData>(entity);
        if (AIUtils.IsHelpless(unit)) return false;
        Fp share = frame.Random.Next((Fp)0.2, Fp.Half);
        return unit.BaseStats.Health.Value < unit.BaseStats.Health.MaxValue * share
            && frame.Get<Abilities>(entity).Recovery.TimeControl.Enabled;
    }
}
