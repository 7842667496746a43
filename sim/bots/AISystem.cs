using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Hands heroes to bots while their players are away, and lets a team's bots act together.</summary>
public sealed class AISystem : GameSystem, ISignalOnComponentAdded<AiConfig>, ISignalOnComponentRemoved<AiConfig>
{
    public void OnAdded(Frame frame, EntityRef entity, ref AiConfig bot) => bot.GankTeam = frame.NewList<EntityRef>();

    public void OnRemoved(Frame frame, EntityRef entity, ref AiConfig bot) => frame.Free(ref bot.GankTeam);
}
