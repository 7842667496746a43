/*
 * Halts controller, steering agent and pathfinder together; a unit may lack the last two.
 */
using Velmora.Engine;

namespace Velmora.Sim;

public unsafe partial struct KCC
{
    /// <summary>Stops the unit and clears its path.</summary>
    internal void Stop(Frame frame, EntityRef entity)
    {
        // Force is kept, so a pending push still moves the unit.
        Velocity = FpVec2.Zero;
        var steering = frame.Find<NavMeshSteeringAgent>(entity);
        if (steering != null) steering->Velocity = FpVec2.Zero;
        var agent = frame.Find<NavMeshPathfinder>(entity);
        if (agent != null) agent->Stop();
    }
}
