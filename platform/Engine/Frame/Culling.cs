namespace Velmora.Engine;

public sealed partial class Frame
{
    /// <summary>What the player can see: a predicted tick spends nothing on what lies beyond. Radius 0 = everything counts.</summary>
    public (FpVec2 Middle, Fp Radius) PredictionArea { get; set; }
}

/// <summary>Marks what a predicted tick leaves out.</summary>
public sealed class CullingSystem2D : GameSystem
{
    public override void Update(Frame frame)
    {
        frame.Culled = default;
        var (middle, radius) = frame.PredictionArea;
        if (frame.IsVerified || radius == 0) return;
        foreach (var entity in frame.With<Transform2D>())
            if (FpVec2.SqrDistance(frame.Get<Transform2D>(entity).Position, middle) > radius * radius) frame.Culled.Set(entity.Index);
    }
}
