using Velmora.Engine;

namespace Velmora.Sim;

public sealed class FruitSystem : GameSystem, ISignalOnTrigger2D
{
    public override void Update(Frame frame)
    {
        foreach (var entity in frame.With<Fruit>().Visible()) frame.Get<Fruit>(entity).Update(frame, entity);
    }

    /// <summary>
    /// Called in every tick of contact, because a hero can stand on the fruit before it ripens or before the hero is
    /// hurt.
    /// </summary>
    public unsafe void OnTrigger2D(Frame frame, in TriggerInfo2D info)
    {
        var fruit = frame.Find<Fruit>(info.Entity);
        if (fruit != null) fruit->Pick(frame, info.Entity, info.Other);
    }
}
