using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Skills asked for while another animation held the hero are cast as soon as nothing does.</summary>
public unsafe partial struct Abilities
{
    /// <summary>Queues a release, once for each type. Who asks again waits from then on.</summary>
    public readonly void AddList(Frame frame, AbilityType type)
    {
        var queue = frame.Open(ReleaseAbilityList);
        foreach (ref var entry in queue)
        {
            if (entry.Type != type) continue;
            entry.FrameNumber = frame.Tick;
            return;
        }
        queue.Add(new() { Type = type, FrameNumber = frame.Tick });
    }

    void ReleaseQueued(Frame frame, EntityRef owner)
    {
        var queue = frame.Open(ReleaseAbilityList);
        if (queue.Count == 0 || IsPlayAbilityAnim(frame, owner) || !GetReleaseAbilityData(frame, out var entry, out int index)) return;
        var ability = GetAbility(frame, entry.Type);
        if (ability != null) ability->SetEnabled(true);
        queue.RemoveAt(index);
    }

    /// <summary>The entry to release now. A moving hero forgets what has waited too long.</summary>
    public readonly bool GetReleaseAbilityData(Frame frame, out ReleaseAbilityData entry, out int index)
    {
        entry = default;
        index = -1;
        var queue = frame.Open(ReleaseAbilityList);
        if (queue.Count == 0) return false;
        if (Direction == FpVec2.Zero)
        {
            entry = queue[index = 0];
            return true;
        }
        for (int i = 0; i < queue.Count;)
        {
            if (frame.Tick - queue[i].FrameNumber > QueueTime)
            {
                queue.RemoveAt(i);
                continue;
            }
            entry = queue[index = i++];
            if (entry.Type != AbilityType.Attack) return true;
        }
        return false;
    }
}
