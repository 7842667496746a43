using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

static unsafe class PlaceLaws
{
    const int AWhile = MatchPlan.TickRate / 2, Ahead = 3, Near = 6;

    /// <summary>Distance from the middle of a hidden path to the gates at its ends.</summary>
    const int HalfPassage = 5;

    /// <summary>Ticks between two path searches, which take more time than all other checks.</summary>
    const int LooksEvery = 6;

    /// <summary>Ticks within which a hero must start to walk. It may stand briefly after an attack, but 0.4 s feel like a broken stick.</summary>
    const int SetsOut = 25;

    /// <summary>Difference between two directions of the stick, of 180 in total, that still counts as the same direction.</summary>
    const int SameStick = 5;

    /// <summary>Changes of direction within a second that count as swaying for a player's hero, and as trembling for a bot.</summary>
    const int Sways = 3, Trembles = 6;

    /// <summary>Distances per tick. Shorter ones aren't visible, and longer ones are the work of a skill, such as a hook.</summary>
    static readonly Fp Stir = (Fp)0.02, Leap = (Fp)0.3;

    public static readonly Law[] All =
    [
        // Paths keep half a unit away from obstacles, but a dash may end at a tower. A hidden path only counts once its gate is open.
        new("heroes don't get to places without a path", static cat =>
            cat.For(cat.FreeFor > 0 && FromWay(cat.Frame, cat.At) > 1 && !IsAtOpeningGate(cat)) == AWhile ? $"is at {cat.At}" : null),

        new("a free hero moves if the way ahead is free", static cat =>
        {
            var way = Input.ConvertDirectionGet(cat.Input.Direction);
            bool isSame = cat.FreeFor > 0 && cat.Input.Direction != 0 && cat.Input.Direction == cat.WasInput.Direction;
            return cat.For(isSame && FpVec2.Distance(cat.WasAt, cat.At) < (Fp)0.001 && IsFree(cat.Frame, cat.At, way) && !IsUnder(cat, isPush: false)) == AWhile
                ? $"stands at {cat.At} with the stick at {way}" : null;
        }),

        new("a hero who follows a path makes progress", static cat =>
        {
            if (cat.Frame.Tick % LooksEvery != 0) return null;
            var trail = cat.Notes<Trail>();
            // Ignore heroes who were thrown into a corner off the paths. They have to find their own way out.
            bool walks = cat.FreeFor > 0 && cat.Input.Direction != 0 && FromWay(cat.Frame, cat.At) <= Fp.Half;
            int goal = !walks ? -1 : Follows(cat, 0) ? 0 : Follows(cat, 1) ? 1 : -1;
            if (goal < 0 || goal != trail.Goal || FpVec2.Distance(cat.At, trail.Place) > 1)
                (trail.Goal, trail.Place, trail.Since) = (goal, cat.At, cat.Frame.Tick);
            return cat.Frame.Tick - trail.Since == 2 * MatchPlan.TickRate ? $"has walked for 2 s, and is still at {cat.At}" : null;
        }),

        new("a hero isn't moved back and forth while the stick points in one direction", static cat =>
        {
            var sway = cat.Notes<Sway>();
            var step = cat.At - cat.WasAt;
            bool isSteady = cat.FreeFor > 1 && step.Length < Leap && cat.Input.Direction != 0 && Math.Abs(cat.Input.Direction - sway.Stick) <= SameStick;
            if (!isSteady || cat.Frame.Tick - sway.Since > MatchPlan.TickRate)
                (sway.Stick, sway.Turns, sway.Since) = (cat.Input.Direction, 0, cat.Frame.Tick);
            if (step.Length < Stir) return null;
            if (isSteady && FpVec2.Dot(step, sway.Step) < 0 && !IsUnder(cat, isPush: true)) sway.Turns++;
            sway.Step = isSteady ? step : default;
            return sway.Turns == Sways
                ? $"sways at {cat.At} with the stick at {Input.ConvertDirectionGet(cat.Input.Direction)}" : null;
        }),

        // A bot may turn round to attack, for a team mate or for another goal, but not all the time.
        new("bots don't tremble", static cat =>
        {
            var sway = cat.Notes<Tremor>();
            var step = cat.At - cat.WasAt;
            bool isFree = cat.FreeFor > 1 && step.Length < Leap && cat.Frame.Get<PlayerData>(cat.Entity).AITakeover;
            if (!isFree || cat.Frame.Tick - sway.Since > MatchPlan.TickRate) (sway.Turns, sway.Since) = (0, cat.Frame.Tick);
            if (step.Length < Stir) return null;
            if (isFree && FpVec2.Dot(step, sway.Step) < 0 && !IsUnder(cat, isPush: true) && !IsUnder(cat, isPush: false)) sway.Turns++;
            sway.Step = isFree ? step : default;
            return sway.Turns == Trembles
                ? $"runs back and forth at {cat.At} in state \"{StateOf(cat)}\"" : null;
        }),

        new("bots come when a player calls them", static cat =>
        {
            var errand = cat.Notes<Errand>();
            var call = cat.Now.TeamID is 0 or 1 ? cat.Frame.Global.Calls[cat.Now.TeamID] : default;
            // A bot may still be retreating if the player has called just after a signal to retreat.
            bool isWanted = IsFreeBot(cat) && StateOf(cat) is not ("LeaveTower" or "FallBack") && call.Until > cat.Frame.Global.GameTime;
            Fp way = isWanted ? AIUtils.LengthOfWay(cat.Frame, cat.At, call.Place) : 0;
            if (way < Near || errand.Place != call.Place || errand.Way == 0 || way < errand.Way - 1)
                (errand.Place, errand.Way, errand.Since) = (call.Place, way < Near ? 0 : way, cat.Frame.Tick);
            return cat.Frame.Tick - errand.Since == 8 * MatchPlan.TickRate
                ? $"was called to {call.Place}, but stays at {cat.At} in state \"{StateOf(cat)}\"" : null;
        }),

        new("a free hero starts to walk when its player moves the stick", static cat =>
            cat.For(cat.FreeFor > 0 && cat.Asked.Direction != 0 && cat.Input.Direction == 0) == SetsOut ? "doesn't start to walk" : null),
    ];

    sealed class Trail
    {
        public int Goal;
        public FpVec2 Place;
        public int Since;
    }

    sealed class Sway
    {
        public int Stick, Turns, Since;
        public FpVec2 Step;
    }

    sealed class Tremor
    {
        public int Turns, Since;
        public FpVec2 Step;
    }

    sealed class Errand
    {
        public FpVec2 Place;
        public Fp Way;
        public int Since;
    }

    /// <summary>Whether the hero steers exactly along the path to a team's fountain.</summary>
    static bool Follows(Cat cat, int team)
    {
        var goal = cat.Frame.LanePaths.GetHeroSpawnPoint(team, 0);
        var way = cat.Frame.Navigation.NextCorner(cat.WasAt, goal) - cat.WasAt;
        return FpVec2.Distance(cat.At, goal) > Near && cat.Input.Direction == Input.ConvertDirectionSet(way.Normalized);
    }

    /// <summary>Whether the hero is near a gate that is still opening. It may have slipped through before the path opens.</summary>
    static bool IsAtOpeningGate(Cat cat)
    {
        foreach (var gate in cat.Frame.With<MovablePassage>())
        {
            Fp remains = cat.Frame.Get<MovablePassage>(gate).MovementRemaining;
            if (remains >= 0 && FpVec2.Distance(cat.Frame.Get<Transform2D>(gate).Position, cat.At) < HalfPassage
                && remains < cat.Frame.Assets.Find(cat.Frame.Get<View>(gate).Prototype)!.Find<MovablePassage>()->MovementRemaining) return true;
        }
        return false;
    }

    /// <summary>Whether a skill nearby keeps pulling the hero to its centre or, if isPush, keeps pushing it along.</summary>
    static bool IsUnder(Cat cat, bool isPush)
    {
        foreach (var item in cat.Frame.With<ItemData, Transform2D>())
            foreach (ref var effect in cat.Frame.Open(cat.Frame.Get<ItemData>(item).Active))
                if (effect.Field == EffectData.FORCE && effect.Force.IsFireDirection == isPush
                    && FpVec2.Distance(cat.Frame.Get<Transform2D>(item).Position, cat.At) < Near) return true;
        return false;
    }

    /// <summary>Whether a bot is free to follow a call: healthy, and with no enemy hero nearby.</summary>
    static bool IsFreeBot(Cat cat)
    {
        ref var player = ref cat.Frame.Get<PlayerData>(cat.Entity);
        return player.AITakeover && !player.IsAiDisable && cat.FreeFor > 0 && cat.Frame.Global.GameTime > 10
            && cat.Frame.Tick - cat.Now.InjuredFrame > 3 * MatchPlan.TickRate
            && cat.Now.BaseStats.Health.Value > cat.Now.BaseStats.Health.MaxValue * (Fp)0.9
            && !cat.Witness.Cats.Exists(other => other.Now.TeamID != cat.Now.TeamID && !other.Now.IsDead && FpVec2.Distance(cat.At, other.At) < AIUtils.Sight);
    }

    static string? StateOf(Cat cat)
    {
        ref var mind = ref cat.Frame.Get<HFSMAgent>(cat.Entity);
        return cat.Frame.Assets.Find(mind.Graph)?.States[mind.State].Name;
    }

    /// <summary>Returns the distance from a place to the nearest one where units can walk.</summary>
    static Fp FromWay(Frame frame, FpVec2 place) => FpVec2.Distance(frame.Navigation.Nearest(place), place);

    static bool IsFree(Frame frame, FpVec2 from, FpVec2 way)
    {
        for (int step = 0; step <= Ahead; step++)
            if (FromWay(frame, from + way * step) > 0) return false;
        return true;
    }
}
