namespace Velmora.Engine;

/// <summary>
/// An action that a bot performs in a tick. It has no state of its own, because all matches share one object.
/// </summary>
public abstract class BotAction
{
    public abstract void Update(Frame frame, EntityRef entity);
}

/// <summary>A condition that a bot checks before it changes its state.</summary>
public abstract class BotDecision
{
    public abstract bool Decide(Frame frame, EntityRef entity);
}
