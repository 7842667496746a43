namespace Velmora.Client.Match;

/// <summary>Lets the ring around a pin grow again and again, to draw attention.</summary>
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
