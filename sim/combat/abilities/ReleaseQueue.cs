using Velmora.Engine;

namespace Velmora.Sim;

// Queue of skills that were requested during the locked part of an animation. They are cast as soon as the hero can use
// abilities again.
public unsafe partial struct Abilities
{
    /// <summary>
    /// Adds an ability to the queue. If the queue contains the ability, its waiting time starts again.
    /// </summary>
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
        if (queue.Count == 0 || IsPlayAbilityAnim(frame, owner)) return;
        if (!GetReleaseAbilityData(frame, out var entry, out int index)) return;
        var ability = GetAbility(frame, entry.Type);
        if (ability != null) ability->SetEnabled(true);
        queue.RemoveAt(index);
    }

    /// <summary>
    /// Finds the next ability to cast. If the hero is moving, basic attacks are left out, and abilities that have
    /// waited too long are removed.
    /// </summary>
    public readonly bool GetReleaseAbilityData(Frame frame, out ReleaseAbilityData entry, out int index)
    {
        entry = default;
        index = -1;
        var queue = frame.Open(ReleaseAbilityList);
        if (queue.Count == 0) return false;
        if (Direction == FpVec2.Zero)
        {
            index = 0;
            entry = queue[index];
            return true;
        }
        for (int i = 0; i < queue.Count;)
        {
            if (frame.Tick - queue[i].FrameNumber > QueueTicks)
            {
                queue.RemoveAt(i);
                continue;
            }
            index = i;
            entry = queue[index];
            if (entry.Type != AbilityType.Attack) return true;
            i++;
        }
        return false;
    }
}
