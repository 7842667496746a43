using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Spawns further objects with a certain probability when the object is created.</summary>
public partial struct RandomInstantiationBehavior
{
    public readonly void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef target, EntityRef owner)
    {
        if (frame.Random.Next(Fp.Zero, Fp.One) >= Random) return;
        foreach (ref var data in frame.Open(ProjectileDatas))
        {
            var order = item.CreateSpawnSettings(frame, entity, target);
            order.Owner = owner;
            if (data.IsOwnerAsTarget) order.Target = owner;
            if (!frame.Exists(order.Target)) continue;
            order.Position = frame.Get<Transform2D>(order.Target).Position;
            order.Spawn(frame, data.ProjectilePrototype);
        }
    }
}
