using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Runs the spawners. A round ends when both teams have sent all waves. In the next round,
/// the other lane gets no tank minions.
/// </summary>
public sealed class SpawnSystem : GameSystem
{
    public override void Update(Frame frame)
    {
        bool isComplete = true;
        foreach (var entity in frame.With<Spawner>().SkipCulled())
        {
            ref var spawner = ref frame.Get<Spawner>(entity);
            spawner.Update(frame, entity);
            isComplete &= spawner.IsCompleteSpawn || spawner.SpawnsCreatures;
        }
        if (!isComplete) return;

        foreach (var entity in frame.With<Spawner>().SkipCulled()) frame.Get<Spawner>(entity).IsCompleteSpawn = false;
        ref var lane = ref frame.Global.TankLaneType;
        lane = lane == LaneType.Up ? LaneType.Down : LaneType.Up;
    }
}
