using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Runs the spawners, and changes the lane that goes without tanks whenever both sides' have been through their waves.</summary>
public sealed class SpawnSystem : GameSystem
{
    public override void Update(Frame frame)
    {
        bool isComplete = true;
        foreach (var entity in frame.With<Spawner>().Visible())
        {
            ref var spawner = ref frame.Get<Spawner>(entity);
            spawner.Update(frame, entity);
            isComplete &= spawner.IsCompleteSpawn || spawner.IsWild;
        }
        if (!isComplete) return;

        foreach (var entity in frame.With<Spawner>().Visible()) frame.Get<Spawner>(entity).IsCompleteSpawn = false;
        ref var lane = ref frame.Global.TankLaneType;
        lane = lane == LaneType.Up ? LaneType.Down : LaneType.Up;
    }
}
