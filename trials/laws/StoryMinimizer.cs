using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Finds the shortest sequence of events that breaks a law. It replays the last seconds before the violation again and
/// again, and leaves out as much as possible: earlier seconds, other units, and the actions of players.
/// </summary>
sealed class StoryMinimizer(RewindableMatch originalMatch, Law law, int slot)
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

    readonly RewindableMatch replay = new(originalMatch.Setup);
    readonly HashSet<Part> omittedParts = [];
    readonly TickInput input = new();
    Frame startFrame = originalMatch.Verified;

    /// <summary>
    /// Returns the events that lead to the violation. Empty if the violation can't be repeated with the half minute
    /// that the match stores.
    /// </summary>
    public static IReadOnlyList<string> Minimize(RewindableMatch originalMatch, Law law, int slot)
    {
        var minimizer = new StoryMinimizer(originalMatch, law, slot);
        using var replay = minimizer.replay;
        // Prefer to start without any skill objects, so that the story includes where they come from.
        bool canRepeat = originalMatch.Snapshots.Any(minimizer.TryStartWithoutSkillObjects)
            || originalMatch.Snapshots.Any(minimizer.TryStart);
        if (!canRepeat) return [];
        minimizer.OmitParts([.. minimizer.FindOtherUnits()]);
        minimizer.OmitParts([.. minimizer.FindActions()]);
        var story = new List<string>();
        minimizer.BreaksLaw(story);
        return story;
    }

    /// <summary>Makes all replays start here. Returns false if the law then isn't broken.</summary>
    bool TryStart(Frame snapshot)
    {
        startFrame = snapshot;
        return BreaksLaw();
    }

    bool TryStartWithoutSkillObjects(Frame snapshot)
    {
        startFrame = snapshot;
        foreach (var item in startFrame.With<ItemData>()) omittedParts.Add(new Part.Unit(item));
        if (BreaksLaw()) return true;
        omittedParts.Clear();
        return false;
    }

    /// <summary>
    /// Leaves out as many of these parts as possible: all of them, or else as many as possible of each half.
    /// </summary>
    void OmitParts(Part[] parts)
    {
        if (parts.Length == 0) return;
        omittedParts.UnionWith(parts);
        if (BreaksLaw()) return;
        omittedParts.ExceptWith(parts);
        if (parts.Length == 1) return;
        OmitParts(parts[..(parts.Length / 2)]);
        OmitParts(parts[(parts.Length / 2)..]);
    }

    /// <summary>Returns all units and spawners, except the hero itself and buildings.</summary>
    List<Part> FindOtherUnits()
    {
        var others = new List<Part>();
        foreach (var entity in startFrame.All())
            if (startFrame.Has<Spawner>(entity)
                || startFrame.Has<CharacterData>(entity) && !startFrame.Has<TowerData>(entity)
                && entity != HeroMovementSystem.GetHeroEntity(startFrame, slot))
                others.Add(new Part.Unit(entity));
        return others;
    }

    List<Part> FindActions()
    {
        var actions = new List<Part>();
        for (int player = 0; player < startFrame.PlayerCount; player++)
        {
            actions.Add(new Part.Bot(player));
            actions.Add(new Part.Steering(player));
            for (int tick = startFrame.Tick + 1; tick <= originalMatch.Verified.Tick; tick++)
            {
                ref readonly var slotTick = ref originalMatch.GetInput(tick).Slots[player];
                if (slotTick.Command != null || slotTick.Record != null
                    || Unsafe.BitCast<UInt128, Input>(slotTick.Input).skillId != 0)
                    actions.Add(new Part.Press(player, tick));
            }
        }
        return actions;
    }

    /// <summary>Replays the match without the omitted parts, and returns whether the hero breaks the law.</summary>
    /// <param name="story">receives the events; null if they aren't needed</param>
    bool BreaksLaw(List<string>? story = null)
    {
        replay.Verified.CopyFrom(startFrame);
        foreach (var part in omittedParts)
            if (part is Part.Unit { Entity: var entity }) replay.Verified.Destroy(entity);
        replay.DiscardHistory();
        var observer = new MatchObserver(replay);
        if (story != null) StoryWriter.AddHeroes(observer, story);
        bool isBroken = false;
        while (!isBroken && replay.Verified.Tick < originalMatch.Verified.Tick)
        {
            observer.Run(GetReducedInput(replay.Verified.Tick + 1));
            if (story != null) StoryWriter.AddEvents(observer, story, originalMatch.Verified.Tick);
            isBroken = observer.Heroes.Exists(tracked => tracked.Slot == slot && !tracked.IsNew
                && law.FindViolation(tracked) != null);
        }
        observer.Unsubscribe();
        return isBroken && replay.Verified.Tick - startFrame.Tick > MinReplayTicks;
    }

    TickInput GetReducedInput(int tick)
    {
        input.CopyFrom(originalMatch.GetInput(tick));
        for (int player = 0; player < input.Slots.Length; player++)
        {
            ref var slotTick = ref input.Slots[player];
            var playerInput = Unsafe.BitCast<UInt128, Input>(slotTick.Input);
            if (omittedParts.Contains(new Part.Bot(player)))
                slotTick.Flags = 0;   // the player is present, but does nothing
            if (omittedParts.Contains(new Part.Steering(player))) playerInput.Direction = 0;
            if (omittedParts.Contains(new Part.Press(player, tick)))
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
