namespace Velmora.Engine;

public sealed partial class Frame
{
    /// <summary>
    /// The visible area. Predicted ticks skip the entities outside of it; with radius 0, they skip none.
    /// </summary>
    public (FpVec2 Middle, Fp Radius) PredictionArea { get; set; }
}

/// <summary>Marks the entities that a predicted tick skips.</summary>
public sealed class CullingSystem2D : GameSystem
{
    public override void Update(Frame frame)
    {
        frame.Culled = default;
        var (middle, radius) = frame.PredictionArea;
        if (frame.IsVerified || radius == 0) return;
        foreach (var entity in frame.With<Transform2D>())
            if (FpVec2.SqrDistance(frame.Get<Transform2D>(entity).Position, middle) > radius * radius)
                frame.Culled.Set(entity.Index);
    }
}
