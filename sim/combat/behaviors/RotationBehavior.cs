/*
 * Sets a starting angle and then turns the object by UpdateRotation per second, whatever the tick
 * length.
 */
using Velmora.Engine;

namespace Velmora.Sim;

public partial struct RotationBehavior
{
    public readonly void Init(Frame frame, EntityRef entity) => frame.Get<Transform2D>(entity).Rotation = InitRotation;

    public readonly void Update(Frame frame, EntityRef entity) =>
        frame.Get<Transform2D>(entity).Rotation += UpdateRotation * frame.DeltaTime;
}
