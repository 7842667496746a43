namespace Velmora.Client.Match;

/// <summary>A ring round a pin that grows and begins anew: it draws the eye.</summary>
public sealed class WarningPin : Component
{
    public float minScale = .1f, maxScale = .4f, speed = 1;

    protected override void OnCreate() => Node.Scale = minScale;

    protected override void OnUpdate(float time)
    {
        Node.Scale += speed * time;
        if (Node.Scale > maxScale) Node.Scale = minScale;
    }
}
