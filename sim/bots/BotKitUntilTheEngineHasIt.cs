/*
 * Holds a tag component for bots and state machine entry points whose empty bodies change nothing.
 */
using Velmora.Simulation;

namespace Velmora.Sim;

[Component(12)]
public partial struct HFSMAgent;

public static class HFSM
{
    public static void Init(Frame frame, EntityRef entity) { }
    public static void Update(Frame frame, EntityRef entity) { }
    public static void TriggerEvent(Frame frame, EntityRef entity, string name) { }
}
