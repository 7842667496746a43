using Velmora.Engine;

namespace Velmora.Sim;

public static unsafe class SpawnOnTarget
{
    extension(SkillObject order)
    {
        /// <summary>
        /// Sends out what a hero's equipment or passive has to give: it takes place and rotation of its target.
        /// Nothing when the target has gone.
        /// </summary>
        public EntityRef Put(Frame frame, AssetRefEntityPrototype prototype)
        {
            var place = frame.Find<Transform2D>(order.Target);
            if (place == null) return EntityRef.None;
            var item = (order with { Source = order.Owner, Position = place->Position, HasFeedback = true }).Spawn(frame, prototype);
            var body = frame.Find<Transform2D>(item);
            if (body != null) *body = *place;
            return item;
        }
    }
}
