/*
 * Makes one random draw at creation that decides for the whole list: either each entry with an
 * existing target is spawned, at that target's position, or none is.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Spawns further objects with a certain probability when the object is created.</summary>
public partial struct RandomInstantiationBehavior
{
    public readonly void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef target, EntityRef owner)
    {
        // With Random at 0.3, about 30% of the objects get past this line; with 0, none do.
        if (frame.Random.Next(Fp.Zero, Fp.One) >= Random) return;
        foreach (ref var data in frame.Open(ProjectileDatas))
        {
            var skillObject = item.CreateSpawnSettings(frame, entity, target);
            skillObject.Owner = owner;
            if (data.IsOwnerAsTarget) skillObject.Target = owner;
            if (!frame.Exists(skillObject.Target)) continue;
            skillObject.Position = frame.Get<Transform2D>(skillObject.Target).Position;
            skillObject.Spawn(frame, data.ProjectilePrototype);
        }
    }
}
