using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>An effect on a unit that ends with its skill object.</summary>
/// <param name="RemainingTime">remaining time in seconds</param>
readonly record struct AttachedEffect(EntityRef Item, EntityRef Target, EffectData Effect, Fp RemainingTime)
{
    public bool IsMark => Effect.Field == EffectData.MARK;
    public bool IsShield => Effect.Field == EffectData.STATS && Effect.Stats.Type == StatsType.Shield;
}

/// <summary>Observes a match. After each tick it provides the heroes and the events of that tick.</summary>
sealed class MatchObserver
{
    readonly RewindableMatch match;
    readonly List<Action> clearActions = [];
    readonly HashSet<EntityRef> removedHeroes = [];
    readonly HashSet<(Law, int)> reportedViolations = [];
    readonly int errorsAtStart = Log.ErrorCount;

    public MatchObserver(RewindableMatch match)
    {
        this.match = match;
        HealthChanges = Collect<EventChangesHealth>();
        Stuns = Collect<EventStunned>();
        Payments = Collect<EventAddCoin>();
        Kills = Collect<EventKillMessage>();
        Votes = Collect<EventSurrender>();
        Observe();
    }

    public Frame Frame => match.Verified;
    public FreshHeroComparison FreshHeroComparison => match.FreshHeroComparison;

    public bool IsAway(int slot) => (Frame.GetPlayerInputFlags(slot) & SlotTick.NotPresent) != 0;

    /// <summary>Returns the input that a player has sent for the last tick; none while they are absent.</summary>
    public Input GetSentInput(int slot) =>
        match.GetInput(Frame.Tick).Slots[slot] is { Flags: 0, Input: var input }
            ? Unsafe.BitCast<UInt128, Input>(input) : default;

    public List<TrackedHero> Heroes { get; } = [];

    /// <summary>Events of the last tick.</summary>
    public List<EventChangesHealth> HealthChanges { get; }
    public List<EventStunned> Stuns { get; }
    public List<EventAddCoin> Payments { get; }
    public List<EventKillMessage> Kills { get; }
    public List<EventSurrender> Votes { get; }

    /// <summary>Active effects on units before the last tick.</summary>
    public List<AttachedEffect> PreviousAttachedEffects { get; private set; } = [];

    /// <summary>Active effects on units after the last tick.</summary>
    public List<AttachedEffect> AttachedEffects { get; private set; } = [];

    /// <summary>Skill objects whose owner has left the match, by the unit that they are on.</summary>
    public Dictionary<EntityRef, EntityRef> OrphanedObjects { get; } = [];

    /// <summary>Latest practice settings of each player, by slot.</summary>
    public PracticeSettingCommand?[] PracticeSettings { get; } = new PracticeSettingCommand?[Frame.MaxPlayers];

    /// <summary>Latest settings of each player for automatic attacks, by slot. 0: never changed.</summary>
    public (int Mode, int Lock)[] Settings { get; } = new (int, int)[Frame.MaxPlayers];

    public bool HasFailed => Log.ErrorCount > errorsAtStart;

    List<T> Collect<T>() where T : unmanaged, IFrameEvent
    {
        var events = new List<T>();
        match.Events.Subscribe<T>(this, events.Add);
        clearActions.Add(events.Clear);
        return events;
    }

    public void Run(TickInput input)
    {
        clearActions.ForEach(static clear => clear());
        match.Run(input);
        Observe();
    }

    void Observe()
    {
        for (int slot = 0; slot < Frame.PlayerCount; slot++)
            if (Frame.GetPlayerCommand(slot) is PracticeSettingCommand command) PracticeSettings[slot] = command;
            else if (Frame.GetPlayerCommand(slot) is SettingsCommand settingsCommand)
            {
                ref var latestSettings = ref Settings[slot];
                if (settingsCommand.AutoAttackMode != 0) latestSettings.Mode = settingsCommand.AutoAttackMode;
                if (settingsCommand.AttackLockFixed != 0) latestSettings.Lock = settingsCommand.AttackLockFixed;
            }
        (PreviousAttachedEffects, AttachedEffects) = (AttachedEffects, PreviousAttachedEffects);
        RecordAttachedEffects();
        foreach (var tracked in Heroes)
            if (!Frame.Exists(tracked.Entity)) removedHeroes.Add(tracked.Entity);
        Heroes.RemoveAll(tracked => removedHeroes.Contains(tracked.Entity));
        foreach (var entity in Frame.With<PlayerData, CharacterData, Abilities>())
            if (!Heroes.Exists(tracked => tracked.Entity == entity)) Heroes.Add(new(this, entity));
        foreach (var tracked in Heroes) tracked.Update();
    }

    void RecordAttachedEffects()
    {
        AttachedEffects.Clear();
        OrphanedObjects.Clear();
        foreach (var entity in Frame.With<ItemData>())
        {
            ref var item = ref Frame.Get<ItemData>(entity);
            if (removedHeroes.Contains(item.Owner)) OrphanedObjects[item.Target] = entity;
            foreach (ref var effect in Frame.Open(item.Active))
                if (effect.Field == EffectData.MARK && effect.Mark.IsApply)
                    AttachedEffects.Add(new(entity, effect.Mark.Target, effect, effect.Mark.Timer));
                else if (effect.Field == EffectData.STATS && (effect.Stats.Flags & EffectFlags.Restore) != 0
                    && effect.Stats.Applied)
                    AttachedEffects.Add(new(entity, item.Target, effect, item.GetLifetime(Frame)));
        }
    }

    public Frame GetFrame(int tick) => match.GetFrame(tick);

    /// <inheritdoc cref="RewindableMatch.FindReplayDifference"/>
    public string? FindReplayDifference() => match.FindReplayDifference();

    /// <summary>
    /// Repeats the last tick after a change to the state before that tick, and returns the hero's data after the tick.
    /// </summary>
    public CharacterData ReplayWithChange(EntityRef hero, Action<Frame> change) =>
        match.ReplayWithChange(change).Get<CharacterData>(hero);

    /// <summary>Returns the laws that heroes have broken for the first time in the last tick.</summary>
    public IEnumerable<(Law Law, TrackedHero Hero, string Description)> FindViolations(Law[] laws)
    {
        foreach (var tracked in Heroes)
            foreach (var law in laws)
                if (!tracked.IsNew && law.FindViolation(tracked) is { } description
                    && reportedViolations.Add((law, tracked.Slot)))
                    yield return (law, tracked, description);
    }

    /// <summary>Unsubscribes from the events of the match.</summary>
    public void Unsubscribe() => match.Events.Unsubscribe(this);
}
