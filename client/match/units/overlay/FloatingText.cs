namespace Velmora.Client.Match;

/// <summary>A short text that rises from a point on the map and disappears.</summary>
public sealed class FloatingText(World world, Vector2 ground) : Component
{
    /// <summary>Start of the text, relative to the point, and its speed per second, in canvas units.</summary>
    public Vector2 Offset = new(-80, -290), Speed = new(0, -40);

    /// <summary>Seconds until the text disappears.</summary>
    public float TTL = 2;

    float age;

    public static FloatingText Show(EntityView unit, string text)
    {
        var label = (Widget)unit.Scene!.Root.Find("Canvas").Add(unit.Scene!.App.Screens.BuildPart("hud", "number"));
        label.Anchor = Vector2.Zero;
        label.Pivot = Vector2.Zero;
        label.Text = text;
        return label.Attach(new FloatingText(unit.World, unit.Ground));
    }

    protected override void OnLateUpdate(float time)
    {
        age += time;
        Node.Position = world.ToCanvas(ground) + Offset + Speed * age;
        if (age > TTL) Node.Destroy();
    }
}
