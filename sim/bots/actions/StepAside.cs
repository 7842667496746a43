using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Moves away from a team mate who stands in the same spot.</summary>
public sealed class StepAside : BotAction
{
    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<AiConfig>(entity)) return;
        ref var bot = ref frame.Get<AiConfig>(entity);
        bot.Input.Clear();
        AIUtils.Walk(frame, entity, ref bot, AIUtils.GetSeparation(frame, entity, extraDistance: Fp.Half));
    }
}
