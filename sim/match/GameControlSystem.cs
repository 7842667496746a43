using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Makes all heroes visible at the start of each tick. Later in the tick, bushes hide the heroes that stand in them.
/// Also ends the match.
/// </summary>
public sealed class GameControlSystem : GameSystem, ISignalGameEnded
{
    public override void Update(Frame frame)
    {
        foreach (var entity in frame.With<PlayerData, CharacterData>().SkipCulled())
        {
            ref var unit = ref frame.Get<CharacterData>(entity);
            unit.InTheGrass = false;
            unit.Invisible.IsInvisible = false;
            unit.Invisible.InvisibleColliderIndex = -1;
        }
    }

    /// <summary>Ends the match.</summary>
    public void GameEnded(Frame frame, int victoriousTeam)
    {
        ref var global = ref frame.Global;
        if (global.Status == GamePlayStatus.Finished) return;
        global.Status = GamePlayStatus.Finished;
        foreach (var entity in frame.With<Transform2D, KCC>()) frame.Get<KCC>(entity).Velocity = FpVec2.Zero;
        foreach (var entity in frame.With<Transform2D, ItemData>()) frame.Destroy(entity);
        frame.Disable<GameplaySystems>();
        frame.Disable<NavigationSystem>();
        frame.Events.GameEnded(victoriousTeam);
        for (int team = 0; team < Globals.Teams; team++) frame.Free(ref global.Bots(team));
    }
}
