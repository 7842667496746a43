using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

static unsafe class PlaceLaws
{
    const int AWhile = MatchPlan.TickRate / 2, Ahead = 3, Near = 6;

    /// <summary>From the middle of a hidden way to the gates at its ends.</summary>
    const int HalfPassage = 5;

    /// <summary>To look for ways costs more than all else that is watched.</summary>
    const int LooksEvery = 6;

    /// <summary>Who has just struck stands for a moment: 0.4 s feel like a stick that doesn't work.</summary>
    const int SetsOut = 25;

    /// <summary>Two sticks so near to each other, of 180 all round, push one way.</summary>
    const int SameStick = 5;

    /// <summary>So often somebody turns back within a second when he sways.</summary>
    const int Sways = 3, Trembles = 6;

    /// <summary>In a tick. Less isn't seen, and more a foe's hook has done.</summary>
    static readonly Fp Stir = (Fp)0.02, Leap = (Fp)0.3;

    public static readonly Law[] All =
    [
        // Ways keep half a unit away from everything, and whoever dashes may touch a tower. A way is one when its gate has slid aside.
        new("nobody gets where no way leads", static cat =>
            cat.For(cat.FreeFor > 0 && FromWay(cat.Frame, cat.At) > 1 && !IsAtOpeningGate(cat)) == AWhile ? $"he is at {cat.At}" : null),

        new("who steers and is free gets on", static cat =>
        {
            var way = Input.ConvertDirectionGet(cat.Input.Direction);
            bool isSame = cat.FreeFor > 0 && cat.Input.Direction != 0 && cat.Input.Direction == cat.WasInput.Direction;
            return cat.For(isSame && FpVec2.Distance(cat.WasAt, cat.At) < (Fp)0.001 && IsFree(cat.Frame, cat.At, way) && !IsUnder(cat, isPush: false)) == AWhile
                ? $"he stands at {cat.At} and steers {way}" : null;
        }),

        new("who follows a way comes along", static cat =>
        {
            if (cat.Frame.Tick % LooksEvery != 0) return null;
            var trail = cat.Notes<Trail>();
            // Who was thrown into a nook beside the ways finds out of it by himself.
            bool walks = cat.FreeFor > 0 && cat.Input.Direction != 0 && FromWay(cat.Frame, cat.At) <= Fp.Half;
            int goal = !walks ? -1 : Follows(cat, 0) ? 0 : Follows(cat, 1) ? 1 : -1;
            if (goal < 0 || goal != trail.Goal || FpVec2.Distance(cat.At, trail.Place) > 1)
                (trail.Goal, trail.Place, trail.Since) = (goal, cat.At, cat.Frame.Tick);
            return cat.Frame.Tick - trail.Since == 2 * MatchPlan.TickRate ? $"for 2 s he has walked, and is still at {cat.At}" : null;
        }),

        new("nobody who pushes his stick one way is moved back and forth", static cat =>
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
                ? $"he steers {Input.ConvertDirectionGet(cat.Input.Direction)}, and sways at {cat.At}" : null;
        }),

        // He may turn round for a blow, a mate or another goal, but not all the time.
        new("no bot trembles", static cat =>
        {
            var sway = cat.Notes<Tremor>();
            var step = cat.At - cat.WasAt;
            bool isFree = cat.FreeFor > 1 && step.Length < Leap && cat.Frame.Get<PlayerData>(cat.Entity).AITakeover;
            if (!isFree || cat.Frame.Tick - sway.Since > MatchPlan.TickRate) (sway.Turns, sway.Since) = (0, cat.Frame.Tick);
            if (step.Length < Stir) return null;
            if (isFree && FpVec2.Dot(step, sway.Step) < 0 && !IsUnder(cat, isPush: true) && !IsUnder(cat, isPush: false)) sway.Turns++;
            sway.Step = isFree ? step : default;
            return sway.Turns == Trembles
                ? $"in \"{StateOf(cat)}\" he runs to and fro at {cat.At}" : null;
        }),

        new("bots come where a player calls them", static cat =>
        {
            var errand = cat.Notes<Errand>();
            var call = cat.Now.TeamID is 0 or 1 ? cat.Frame.Global.Calls[cat.Now.TeamID] : default;
            // Or a player has called again, just after he sent them back.
            bool isWanted = IsFreeBot(cat) && StateOf(cat) is not ("LeaveTower" or "FallBack") && call.Until > cat.Frame.Global.GameTime;
            Fp way = isWanted ? AIUtils.LengthOfWay(cat.Frame, cat.At, call.Place) : 0;
            if (way < Near || errand.Place != call.Place || errand.Way == 0 || way < errand.Way - 1)
                (errand.Place, errand.Way, errand.Since) = (call.Place, way < Near ? 0 : way, cat.Frame.Tick);
            return cat.Frame.Tick - errand.Since == 8 * MatchPlan.TickRate
                ? $"he is at {cat.At}, was called to {call.Place}, and stays in \"{StateOf(cat)}\"" : null;
        }),

        new("a free hero does what his player steers", static cat =>
            cat.For(cat.FreeFor > 0 && cat.Asked.Direction != 0 && cat.Input.Direction == 0) == SetsOut ? "he doesn't set out" : null),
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

    /// <summary>He steers just as one does who goes to a side's milk.</summary>
    static bool Follows(Cat cat, int team)
    {
        var goal = cat.Frame.LanePaths.GetHeroSpawnPoint(team, 0);
        var way = cat.Frame.Navigation.NextCorner(cat.WasAt, goal) - cat.WasAt;
        return FpVec2.Distance(cat.At, goal) > Near && cat.Input.Direction == Input.ConvertDirectionSet(way.Normalized);
    }

    /// <summary>He may have slipped past it before any way leads there.</summary>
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

    /// <summary>A skill draws him to its middle and holds him there, or rolls on behind him and catches up with him again and again.</summary>
    static bool IsUnder(Cat cat, bool isPush)
    {
        foreach (var item in cat.Frame.With<ItemData, Transform2D>())
            foreach (ref var effect in cat.Frame.Open(cat.Frame.Get<ItemData>(item).Active))
                if (effect.Field == EffectData.FORCE && effect.Force.IsFireDirection == isPush
                    && FpVec2.Distance(cat.Frame.Get<Transform2D>(item).Position, cat.At) < Near) return true;
        return false;
    }

    /// <summary>Nobody hurts or threatens this bot, and he has slept well.</summary>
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

    /// <summary>How far a place is from where one can walk.</summary>
    static Fp FromWay(Frame frame, FpVec2 place) => FpVec2.Distance(frame.Navigation.Nearest(place), place);

    static bool IsFree(Frame frame, FpVec2 from, FpVec2 way)
    {
        for (int step = 0; step <= Ahead; step++)
            if (FromWay(frame, from + way * step) > 0) return false;
        return true;
    }
}
