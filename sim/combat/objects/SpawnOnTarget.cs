using Velmora.Engine;

namespace Velmora.Sim;

public static unsafe class SpawnOnTarget
{
    extension(SkillObject order)
    {
        /// <summary>
        /// Spawns an object of a hero's equipment or passive with the position and rotation of its target. Returns none
        /// if the target doesn't exist.
        /// </summary>
        public EntityRef SpawnAtTarget(Frame frame, AssetRefEntityPrototype prototype)
        {
            var place = frame.Find<Transform2D>(order.Target);
            if (place == null) return EntityRef.None;
            var placedObject = order with { Source = order.Owner, Position = place->Position, HasFeedback = true };
            var item = placedObject.Spawn(frame, prototype);
            var body = frame.Find<Transform2D>(item);
            if (body != null) *body = *place;
            return item;
        }
    }
}
