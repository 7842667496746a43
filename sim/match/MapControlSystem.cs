using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Counts the match time, opens the gates, and replaces minions with super minions.</summary>
public sealed class MapControlSystem : GameSystem, ISignalUnleashSuperMinions
{
    public override void Update(Frame frame)
    {
        ref var global = ref frame.Global;
        global.GameTime += frame.DeltaTime;
        foreach (var entity in frame.With<MovablePassage>())
        {
            ref var passage = ref frame.Get<MovablePassage>(entity);
            if (!IsMoving(frame, passage)) continue;
            passage.MovementRemaining -= frame.DeltaTime;
            ref var body = ref frame.Get<Transform2D>(entity);
            body.Position += body.Up * frame.DeltaTime;
            // Open the path only after the gate has stopped. Until then, the gate would push units on the path back and
            // forth.
            if (passage.MovementRemaining < 0) frame.Navigation.SetRegion((int)passage.Type, true);
        }
    }

    /// <summary>
    /// Whether a place lies behind a gate that is opening. Fast heroes can slip through before the path opens.
    /// </summary>
    public static bool IsBehindOpeningGate(Frame frame, FpVec2 place)
    {
        foreach (var entity in frame.With<MovablePassage>())
        {
            ref var passage = ref frame.Get<MovablePassage>(entity);
            if (IsMoving(frame, passage)
                && FpVec2.Distance(frame.Navigation.Nearest(place, (int)passage.Type), place) <= 1) return true;
        }
        return false;
    }

    static bool IsMoving(Frame frame, in MovablePassage passage) =>
        passage.MovementRemaining >= 0 && OpeningTime(frame, passage.Type) < frame.Global.GameTime;

    static Fp OpeningTime(Frame frame, MovableType type) => type switch
    {
        MovableType.GankPassage => frame.LanePaths.OpenGankTime,
        MovableType.Secret => frame.LanePaths.OpenSecretTime,
        _ => Fp.Max,
    };

    /// <summary>Replaces the minions of a team with super minions.</summary>
    public void UnleashSuperMinions(Frame frame, int teamID)
    {
        var superMinions = frame.LanePaths.Sides[teamID].SuperMinions;
        foreach (var entity in frame.With<Spawner>())
        {
            ref var spawner = ref frame.Get<Spawner>(entity);
            if (spawner.TeamID == teamID) spawner.ReplacePrototype(frame, superMinions);
        }
    }
}
