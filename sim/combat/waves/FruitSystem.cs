using Velmora.Engine;

namespace Velmora.Sim;

public sealed class FruitSystem : GameSystem, ISignalOnTrigger2D
{
    public override void Update(Frame frame)
    {
        foreach (var entity in frame.With<Fruit>().SkipCulled()) frame.Get<Fruit>(entity).Update(frame, entity);
    }

    /// <summary>
    /// Called in every tick in which a hero touches a fruit. The fruit can ripen or the hero can be hurt while they
    /// touch.
    /// </summary>
    public unsafe void OnTrigger2D(Frame frame, in TriggerInfo2D info)
    {
        var fruit = frame.Find<Fruit>(info.Entity);
        if (fruit != null) fruit->Pick(frame, info.Entity, info.Other);
    }
}
