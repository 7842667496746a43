using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Walks to the foremost building of the other side, wherever it stands.</summary>
public sealed class Advance : BotAction
{
    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<AiConfig>(entity) || !frame.Has<CharacterData>(entity)) return;
        ref var input = ref frame.Get<AiConfig>(entity).Input;
        input.Clear();
        var way = AIUtils.WayTo(frame, entity, AIUtils.TowerPoint(frame, 1 - frame.Get<CharacterData>(entity).TeamID));
        AIUtils.Walk(frame, entity, ref input, AIUtils.Among(frame, entity, way));
    }
}
