using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Finds the shortest sequence of events that breaks a law. It replays the last seconds before the violation
/// repeatedly, and leaves out as much as possible: earlier time, other units, and their actions.
/// </summary>
sealed class StoryMinimizer(RewindableMatch played, Law law, int slot)
{
    /// <summary>
    /// Minimum ticks from the start of a replay to the violation. Laws look back this far, so an earlier violation has
    /// a cause before the replay.
    /// </summary>
    const int Settling = 2 * MatchPlan.TickRate + MatchPlan.TickRate / 2;

    /// <summary>Something that a replay can leave out.</summary>
    abstract record Part
    {
        public sealed record Unit(EntityRef Entity) : Part;
        public sealed record Bot(int Slot) : Part;
        public sealed record Steering(int Slot) : Part;
        public sealed record Press(int Slot, int Tick) : Part;
    }

    readonly RewindableMatch kept = new(played.Setup);
    readonly HashSet<Part> without = [];
    readonly TickInput input = new();
    Frame start = played.Verified;

    /// <summary>
    /// Returns the events that lead to the violation. Empty if the violation needs more than the half minute that is
    /// kept.
    /// </summary>
    public static IReadOnlyList<string> Minimize(RewindableMatch played, Law law, int slot)
    {
        var smallest = new StoryMinimizer(played, law, slot);
        using var kept = smallest.kept;
        // Prefer to start without any skill objects, so that the story includes where they come from.
        if (played.Snapshots.FirstOrDefault(smallest.BreaksAfresh) is null
            && played.Snapshots.FirstOrDefault(smallest.BreaksFrom) is null) return [];
        smallest.LeaveOut([.. smallest.Others()]);
        smallest.LeaveOut([.. smallest.Actions()]);
        var story = new List<string>();
        smallest.Breaks(story);
        return story;
    }

    bool BreaksFrom(Frame moment)
    {
        start = moment;
        return Breaks();
    }

    bool BreaksAfresh(Frame moment)
    {
        start = moment;
        foreach (var item in start.With<ItemData>()) without.Add(new Part.Unit(item));
        if (Breaks()) return true;
        without.Clear();
        return false;
    }

    /// <summary>
    /// Leaves out as many of these parts as possible: all of them, or else as many as possible of each half.
    /// </summary>
    void LeaveOut(Part[] parts)
    {
        if (parts.Length == 0) return;
        without.UnionWith(parts);
        if (Breaks()) return;
        without.ExceptWith(parts);
        if (parts.Length == 1) return;
        LeaveOut(parts[..(parts.Length / 2)]);
        LeaveOut(parts[(parts.Length / 2)..]);
    }

    /// <summary>Returns all units and spawners, except the hero itself and buildings.</summary>
    List<Part> Others()
    {
        var others = new List<Part>();
        foreach (var entity in start.All())
            if (start.Has<Spawner>(entity) || start.Has<CharacterData>(entity) && !start.Has<TowerData>(entity)
                && entity != HeroMovementSystem.GetHeroEntity(start, slot))
                others.Add(new Part.Unit(entity));
        return others;
    }

    List<Part> Actions()
    {
        var actions = new List<Part>();
        for (int player = 0; player < start.PlayerCount; player++)
        {
            actions.Add(new Part.Bot(player));
            actions.Add(new Part.Steering(player));
            for (int tick = start.Tick + 1; tick <= played.Verified.Tick; tick++)
            {
                ref readonly var done = ref played.InputOf(tick).Slots[player];
                if (done.Command != null || done.Record != null
                    || Unsafe.BitCast<UInt128, Input>(done.Input).skillId != 0)
                    actions.Add(new Part.Press(player, tick));
            }
        }
        return actions;
    }

    bool Breaks(List<string>? story = null)
    {
        kept.Verified.CopyFrom(start);
        foreach (var part in without)
            if (part is Part.Unit { Entity: var gone }) kept.Verified.Destroy(gone);
        kept.Begin();
        var observer = new MatchObserver(kept);
        if (story != null) StoryWriter.Begin(observer, story);
        bool breaks = false;
        while (!breaks && kept.Verified.Tick < played.Verified.Tick)
        {
            observer.Run(InputOf(kept.Verified.Tick + 1));
            if (story != null) StoryWriter.Continue(observer, story, played.Verified.Tick);
            breaks = observer.Cats.Exists(tracked => tracked.Slot == slot && !tracked.IsNew
                && law.FindViolation(tracked) != null);
        }
        observer.Leave();
        return breaks && kept.Verified.Tick - start.Tick > Settling;
    }

    TickInput InputOf(int tick)
    {
        input.CopyFrom(played.InputOf(tick));
        for (int player = 0; player < input.Slots.Length; player++)
        {
            ref var done = ref input.Slots[player];
            var held = Unsafe.BitCast<UInt128, Input>(done.Input);
            if (without.Contains(new Part.Bot(player))) done.Flags = 0;   // the player is present, but does nothing
            if (without.Contains(new Part.Steering(player))) held.Direction = 0;
            if (without.Contains(new Part.Press(player, tick)))
            {
                held.skillId = 0;
                done.Command = null;
                done.Record = null;
            }
            done.Input = Unsafe.BitCast<Input, UInt128>(held);
        }
        return input;
    }
}
