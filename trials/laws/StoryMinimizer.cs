using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Finds the shortest sequence of events that breaks a law. It replays the last seconds before the violation again and
/// again, and leaves out as much as possible: earlier seconds, other units, and the actions of players.
/// </summary>
sealed class StoryMinimizer(RewindableMatch played, Law law, int slot)
{
    /// <summary>
    /// Minimum ticks from the start of a replay to the violation. Laws look back this far, so an earlier violation has
    /// a cause before the replay.
    /// </summary>
    const int MinReplayTicks = 2 * MatchPlan.TickRate + MatchPlan.TickRate / 2;

    /// <summary>Something that a replay can leave out.</summary>
    abstract record Part
    {
        public sealed record Unit(EntityRef Entity) : Part;
        public sealed record Bot(int Slot) : Part;
        public sealed record Steering(int Slot) : Part;
        public sealed record Press(int Slot, int Tick) : Part;
    }

    readonly RewindableMatch replay = new(played.Setup);
    readonly HashSet<Part> leftOut = [];
    readonly TickInput input = new();
    Frame start = played.Verified;

    /// <summary>
    /// Returns the events that lead to the violation. Empty if the violation can't be repeated with the half minute
    /// that the match stores.
    /// </summary>
    public static IReadOnlyList<string> Minimize(RewindableMatch played, Law law, int slot)
    {
        var minimizer = new StoryMinimizer(played, law, slot);
        using var replay = minimizer.replay;
        // Prefer to start without any skill objects, so that the story includes where they come from.
        if (played.Snapshots.FirstOrDefault(minimizer.BreaksWithoutSkillObjects) is null
            && played.Snapshots.FirstOrDefault(minimizer.BreaksFrom) is null) return [];
        minimizer.LeaveOut([.. minimizer.FindOtherUnits()]);
        minimizer.LeaveOut([.. minimizer.FindActions()]);
        var story = new List<string>();
        minimizer.Breaks(story);
        return story;
    }

    bool BreaksFrom(Frame snapshot)
    {
        start = snapshot;
        return Breaks();
    }

    bool BreaksWithoutSkillObjects(Frame snapshot)
    {
        start = snapshot;
        foreach (var item in start.With<ItemData>()) leftOut.Add(new Part.Unit(item));
        if (Breaks()) return true;
        leftOut.Clear();
        return false;
    }

    /// <summary>
    /// Leaves out as many of these parts as possible: all of them, or else as many as possible of each half.
    /// </summary>
    void LeaveOut(Part[] parts)
    {
        if (parts.Length == 0) return;
        leftOut.UnionWith(parts);
        if (Breaks()) return;
        leftOut.ExceptWith(parts);
        if (parts.Length == 1) return;
        LeaveOut(parts[..(parts.Length / 2)]);
        LeaveOut(parts[(parts.Length / 2)..]);
    }

    /// <summary>Returns all units and spawners, except the hero itself and buildings.</summary>
    List<Part> FindOtherUnits()
    {
        var others = new List<Part>();
        foreach (var entity in start.All())
            if (start.Has<Spawner>(entity) || start.Has<CharacterData>(entity) && !start.Has<TowerData>(entity)
                && entity != HeroMovementSystem.GetHeroEntity(start, slot))
                others.Add(new Part.Unit(entity));
        return others;
    }

    List<Part> FindActions()
    {
        var actions = new List<Part>();
        for (int player = 0; player < start.PlayerCount; player++)
        {
            actions.Add(new Part.Bot(player));
            actions.Add(new Part.Steering(player));
            for (int tick = start.Tick + 1; tick <= played.Verified.Tick; tick++)
            {
                ref readonly var slotTick = ref played.InputOf(tick).Slots[player];
                if (slotTick.Command != null || slotTick.Record != null
                    || Unsafe.BitCast<UInt128, Input>(slotTick.Input).skillId != 0)
                    actions.Add(new Part.Press(player, tick));
            }
        }
        return actions;
    }

    /// <summary>Replays the match without the omitted parts, and returns whether the hero breaks the law.</summary>
    /// <param name="story">receives the events; null if they aren't needed</param>
    bool Breaks(List<string>? story = null)
    {
        replay.Verified.CopyFrom(start);
        foreach (var part in leftOut)
            if (part is Part.Unit { Entity: var entity }) replay.Verified.Destroy(entity);
        replay.DiscardHistory();
        var observer = new MatchObserver(replay);
        if (story != null) StoryWriter.Begin(observer, story);
        bool breaks = false;
        while (!breaks && replay.Verified.Tick < played.Verified.Tick)
        {
            observer.Run(InputOf(replay.Verified.Tick + 1));
            if (story != null) StoryWriter.Continue(observer, story, played.Verified.Tick);
            breaks = observer.Heroes.Exists(tracked => tracked.Slot == slot && !tracked.IsNew
                && law.FindViolation(tracked) != null);
        }
        observer.Unsubscribe();
        return breaks && replay.Verified.Tick - start.Tick > MinReplayTicks;
    }

    TickInput InputOf(int tick)
    {
        input.CopyFrom(played.InputOf(tick));
        for (int player = 0; player < input.Slots.Length; player++)
        {
            ref var slotTick = ref input.Slots[player];
            var playerInput = Unsafe.BitCast<UInt128, Input>(slotTick.Input);
            if (leftOut.Contains(new Part.Bot(player))) slotTick.Flags = 0;   // the player is present, but does nothing
            if (leftOut.Contains(new Part.Steering(player))) playerInput.Direction = 0;
            if (leftOut.Contains(new Part.Press(player, tick)))
            {
                playerInput.skillId = 0;
                slotTick.Command = null;
                slotTick.Record = null;
            }
            slotTick.Input = Unsafe.BitCast<Input, UInt128>(playerInput);
        }
        return input;
    }
}
