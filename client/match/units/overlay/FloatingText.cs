namespace Velmora.Client.Match;

/// <summary>A few words that rise from a place in the garden, and are gone.</summary>
public sealed class FloatingText(World world, Vector2 place) : Component
{
    /// <summary>Canvas units: where it begins, and how far it goes in a second.</summary>
    public Vector2 Offset = new(-80, -290), Speed = new(0, -40);

    /// <summary>Seconds until it is gone.</summary>
    public float TTL = 2;

    float age;

    public static FloatingText Show(EntityView over, string text)
    {
        var label = (Widget)over.Scene!.Root.Find("Canvas").Add(over.Scene!.App.Screens.Part("hud", "number"));
        (label.Anchor, label.Pivot, label.Text) = (Vector2.Zero, Vector2.Zero, text);
        return label.Attach(new FloatingText(over.World, over.Ground));
    }

    protected override void OnLateUpdate(float time)
    {
        age += time;
        Node.At = world.ToCanvas(place) + Offset + Speed * age;
        if (age > TTL) Node.Destroy();
    }
}
