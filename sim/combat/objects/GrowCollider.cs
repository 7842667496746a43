/*
 * Turns an object's collider into a centred circle whose radius grows by GrowthRate per second.
 */
using Velmora.Engine;

namespace Velmora.Sim;

public partial struct GrowCollider
{
    public readonly void Update(Frame frame, ref PhysicsCollider2D collider)
    {
        collider.Shape = ShapeType.Circle;
        collider.Offset = default;
        collider.Radius += GrowthRate * frame.DeltaTime;
    }
}
