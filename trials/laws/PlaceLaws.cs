using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Laws about the positions and the movement of heroes.</summary>
static unsafe class PlaceLaws
{
    const int ToleranceTicks = MatchPlan.TickRate / 2, FreeDistanceAhead = 3, NearDistance = 6;

    /// <summary>Distance from the middle of a hidden path to the gates at its ends.</summary>
    const int HalfPassage = 5;

    /// <summary>Ticks between two path searches, which take more time than all other checks.</summary>
    const int PathSearchInterval = 6;

    /// <summary>
    /// Ticks within which a hero must start to walk. It may stand briefly after an attack, but 0.4 s feel like a broken
    /// stick.
    /// </summary>
    const int MaxStartTicks = 25;

    /// <summary>
    /// Difference between two directions of the stick, of 180 in total, that still counts as the same direction.
    /// </summary>
    const int MaxSameDirectionDifference = 5;

    /// <summary>
    /// Changes of direction within a second that count as swaying for a player's hero, and as trembling for a bot. A
    /// hero may turn three times without swaying: towards the stick, into a pull, and out of it.
    /// </summary>
    const int PlayerSwayTurns = 4, BotTrembleTurns = 6;

    /// <summary>
    /// Distances per tick. Steps below the minimum aren't visible. Steps above the maximum are caused by a skill, such
    /// as a hook.
    /// </summary>
    static readonly Fp MinVisibleStep = (Fp)0.02, MaxWalkStep = (Fp)0.3;

    public static readonly Law[] All =
    [
        // Paths keep half a unit away from obstacles, but a dash may end at a tower. A hidden path only counts once its
        // gate is open.
        new("heroes don't get to places without a path", static tracked =>
            tracked.CountTicks(tracked.FreeTicks > 0 && GetDistanceToPath(tracked.Frame, tracked.Position) > 1
                && !IsAtOpeningGate(tracked)) == ToleranceTicks
                ? $"is at {tracked.Position}" : null),

        new("a free hero moves if the way ahead is free", static tracked =>
        {
            var direction = Input.ConvertDirectionGet(tracked.Input.Direction);
            bool isSame = tracked.FreeTicks > 0 && tracked.Input.Direction != 0
                && tracked.Input.Direction == tracked.PreviousInput.Direction;
            return tracked.CountTicks(isSame && FpVec2.Distance(tracked.PreviousPosition, tracked.Position) < (Fp)0.001
                && IsFree(tracked.Frame, tracked.Position, direction)
                && !IsForced(tracked, isPush: false)) == ToleranceTicks
                ? $"stands at {tracked.Position} with the stick at {direction}" : null;
        }),

        new("a hero who follows a path makes progress", static tracked =>
        {
            if (tracked.Frame.Tick % PathSearchInterval != 0) return null;
            var trail = tracked.GetNotes<Trail>();
            // Ignore heroes who were thrown into a corner off the paths. They have to find their own way out.
            bool walks = tracked.FreeTicks > 0 && tracked.Input.Direction != 0
                && GetDistanceToPath(tracked.Frame, tracked.Position) <= Fp.Half;
            int goal = -1;
            if (walks && FollowsPath(tracked, 0)) goal = 0;
            else if (walks && FollowsPath(tracked, 1)) goal = 1;
            if (goal < 0 || goal != trail.Goal || FpVec2.Distance(tracked.Position, trail.Position) > 1)
            {
                trail.Goal = goal;
                trail.Position = tracked.Position;
                trail.StartTick = tracked.Frame.Tick;
            }
            return tracked.Frame.Tick - trail.StartTick == 2 * MatchPlan.TickRate
                ? $"has walked for 2 s, and is still at {tracked.Position}" : null;
        }),

        new("a hero isn't moved back and forth while the stick points in one direction", static tracked =>
        {
            var sway = tracked.GetNotes<Sway>();
            var step = tracked.Position - tracked.PreviousPosition;
            bool isSteady = tracked.FreeTicks > 1 && step.Length < MaxWalkStep && tracked.Input.Direction != 0
                && Math.Abs(tracked.Input.Direction - sway.Stick) <= MaxSameDirectionDifference;
            if (!isSteady || tracked.Frame.Tick - sway.StartTick > MatchPlan.TickRate)
            {
                sway.Stick = tracked.Input.Direction;
                sway.Turns = 0;
                sway.StartTick = tracked.Frame.Tick;
            }
            if (step.Length < MinVisibleStep) return null;
            if (isSteady && FpVec2.Dot(step, sway.Step) < 0 && !IsForced(tracked, isPush: true)) sway.Turns++;
            sway.Step = isSteady ? step : default;
            return sway.Turns == PlayerSwayTurns
                ? $"sways at {tracked.Position} with the stick at {Input.ConvertDirectionGet(tracked.Input.Direction)}"
                : null;
        }),

        // A bot may turn round to attack, for a team mate or for another goal, but not all the time.
        new("bots don't tremble", static tracked =>
        {
            var sway = tracked.GetNotes<Tremor>();
            var step = tracked.Position - tracked.PreviousPosition;
            bool isFree = tracked.FreeTicks > 1 && step.Length < MaxWalkStep
                && tracked.Frame.Get<PlayerData>(tracked.Entity).AITakeover;
            if (!isFree || tracked.Frame.Tick - sway.StartTick > MatchPlan.TickRate)
            {
                sway.Turns = 0;
                sway.StartTick = tracked.Frame.Tick;
            }
            if (step.Length < MinVisibleStep) return null;
            if (isFree && FpVec2.Dot(step, sway.Step) < 0 && !IsForced(tracked, isPush: true)
                && !IsForced(tracked, isPush: false)) sway.Turns++;
            sway.Step = isFree ? step : default;
            return sway.Turns == BotTrembleTurns
                ? $"runs back and forth at {tracked.Position} in state \"{GetStateName(tracked)}\"" : null;
        }),

        new("bots come when a player calls them", static tracked =>
        {
            var request = tracked.GetNotes<CallResponse>();
            var call = tracked.Data.TeamID is 0 or 1 ? tracked.Frame.Global.Calls[tracked.Data.TeamID] : default;
            // A bot may still be retreating if the player has called just after a signal to retreat.
            bool mustCome = IsFreeBot(tracked) && GetStateName(tracked) is not ("LeaveTower" or "FallBack")
                && call.Until > tracked.Frame.Global.GameTime;
            Fp distance = mustCome ? AIUtils.GetWalkingDistance(tracked.Frame, tracked.Position, call.Place) : 0;
            if (distance < NearDistance || request.Position != call.Place || request.Distance == 0
                || distance < request.Distance - 1)
            {
                request.Position = call.Place;
                request.Distance = distance < NearDistance ? 0 : distance;
                request.StartTick = tracked.Frame.Tick;
            }
            return tracked.Frame.Tick - request.StartTick == 8 * MatchPlan.TickRate
                ? $"was called to {call.Place}, but stays at {tracked.Position} in state \"{GetStateName(tracked)}\""
                : null;
        }),

        new("a free hero starts to walk when its player moves the stick", static tracked =>
            tracked.CountTicks(tracked.FreeTicks > 0 && tracked.SentInput.Direction != 0
                && tracked.Input.Direction == 0) == MaxStartTicks
                ? "doesn't start to walk" : null),
    ];

    sealed class Trail
    {
        public int Goal;
        public FpVec2 Position;
        public int StartTick;
    }

    sealed class Sway
    {
        public int Stick, Turns, StartTick;
        public FpVec2 Step;
    }

    sealed class Tremor
    {
        public int Turns, StartTick;
        public FpVec2 Step;
    }

    sealed class CallResponse
    {
        public FpVec2 Position;
        public Fp Distance;
        public int StartTick;
    }

    /// <summary>Whether the hero steers exactly along the path to a team's fountain.</summary>
    static bool FollowsPath(TrackedHero tracked, int team)
    {
        var goal = tracked.Frame.LanePaths.GetHeroSpawnPoint(team, 0);
        var offset = tracked.Frame.Navigation.NextCorner(tracked.PreviousPosition, goal) - tracked.PreviousPosition;
        return FpVec2.Distance(tracked.Position, goal) > NearDistance
            && tracked.Input.Direction == Input.ConvertDirectionSet(offset.Normalized);
    }

    /// <summary>
    /// Whether the hero is near a gate that is opening. The hero may have slipped through before the path counts as
    /// open.
    /// </summary>
    static bool IsAtOpeningGate(TrackedHero tracked)
    {
        foreach (var gate in tracked.Frame.With<MovablePassage>())
        {
            Fp remains = tracked.Frame.Get<MovablePassage>(gate).MovementRemaining;
            var prototype = tracked.Frame.Assets.Find(tracked.Frame.Get<View>(gate).Prototype)!;
            bool isOpening = remains >= 0 && remains < prototype.Find<MovablePassage>()->MovementRemaining;
            Fp distance = FpVec2.Distance(tracked.Frame.Get<Transform2D>(gate).Position, tracked.Position);
            if (isOpening && distance < HalfPassage) return true;
        }
        return false;
    }

    /// <summary>
    /// Whether a skill nearby keeps pulling the hero to the skill's centre. With <paramref name="isPush"/>, whether it
    /// keeps pushing the hero along.
    /// </summary>
    static bool IsForced(TrackedHero tracked, bool isPush)
    {
        foreach (var item in tracked.Frame.With<ItemData, Transform2D>())
            foreach (ref var effect in tracked.Frame.Open(tracked.Frame.Get<ItemData>(item).Active))
                if (effect.Field == EffectData.FORCE && effect.Force.IsFireDirection == isPush
                    && FpVec2.Distance(tracked.Frame.Get<Transform2D>(item).Position, tracked.Position) < NearDistance)
                        return true;
        return false;
    }

    /// <summary>Whether a bot is free to follow a call: healthy, and with no enemy hero nearby.</summary>
    static bool IsFreeBot(TrackedHero tracked)
    {
        ref var player = ref tracked.Frame.Get<PlayerData>(tracked.Entity);
        return player.AITakeover && !player.IsAiDisable && tracked.FreeTicks > 0 && tracked.Frame.Global.GameTime > 10
            && tracked.Frame.Tick - tracked.Data.InjuredFrame > 3 * MatchPlan.TickRate
            && tracked.Data.BaseStats.Health.Value > tracked.Data.BaseStats.Health.MaxValue * (Fp)0.9
            && !tracked.Observer.Heroes.Exists(other => other.Data.TeamID != tracked.Data.TeamID && !other.Data.IsDead
                && FpVec2.Distance(tracked.Position, other.Position) < AIUtils.Sight);
    }

    static string? GetStateName(TrackedHero tracked)
    {
        ref var agent = ref tracked.Frame.Get<HFSMAgent>(tracked.Entity);
        return tracked.Frame.Assets.Find(agent.Graph)?.States[agent.State].Name;
    }

    /// <summary>Returns the distance from a place to the nearest place where units can walk.</summary>
    static Fp GetDistanceToPath(Frame frame, FpVec2 position) =>
        FpVec2.Distance(frame.Navigation.Nearest(position), position);

    static bool IsFree(Frame frame, FpVec2 start, FpVec2 direction)
    {
        for (int step = 0; step <= FreeDistanceAhead; step++)
            if (GetDistanceToPath(frame, start + direction * step) > 0) return false;
        return true;
    }
}
