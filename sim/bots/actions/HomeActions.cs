/*
 * Both actions go through Recovery.Use, which empties the bot's input and raises one
 * OptionSkillCommand signal, with backToCity deciding between them.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Recalls to the base.</summary>
public sealed class Recall : BotAction
{
    public override void Update(Frame frame, EntityRef entity) => Recovery.Use(frame, entity, backToCity: true);
}

/// <summary>Uses the recovery ability, which every hero has.</summary>
public sealed class Recovery : BotAction
{
    public override void Update(Frame frame, EntityRef entity) => Use(frame, entity, backToCity: false);

    internal static void Use(Frame frame, EntityRef entity, bool backToCity)
    {
        if (!frame.Has<AiConfig>(entity) || !frame.Has<PlayerData>(entity)) return;
        frame.Get<AiConfig>(entity).Input.Clear();
        // Exactly one of the two flags is true, and -1 stands for no skill to learn.
        frame.Signals.OptionSkillCommand(frame.Get<PlayerData>(entity).Player, backToCity, !backToCity, -1);
    }
}
