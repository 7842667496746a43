/*
 * Replaces the bot's input with a walk toward the opposing team's tower point, bending the
 * direction around team mates.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Walks to the enemy's foremost building, no matter how far away it is.</summary>
public sealed class Advance : BotAction
{
    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<AiConfig>(entity) || !frame.Has<CharacterData>(entity)) return;
        ref var bot = ref frame.Get<AiConfig>(entity);
        // Input persists in the component, so without this an ability cast by an earlier action
        // could linger beside the walk.
        bot.Input.Clear();
        int opposingTeam = Globals.GetOpposingTeam(frame.Get<CharacterData>(entity).TeamID);
        var direction = AIUtils.GetDirectionTo(frame, entity, AIUtils.TowerPoint(frame, opposingTeam));
        AIUtils.Walk(frame, entity, ref bot, AIUtils.SteerAroundTeamMates(frame, entity, direction));
    }
}
