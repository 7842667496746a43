namespace Velmora.Engine;

/// <summary>Something that a bot does in a tick. It keeps no state of its own: one object serves all matches.</summary>
public abstract class BotAction
{
    public abstract void Update(Frame frame, EntityRef entity);
}

/// <summary>A question that a bot asks before it goes over into another state.</summary>
public abstract class BotDecision
{
    public abstract bool Decide(Frame frame, EntityRef entity);
}
