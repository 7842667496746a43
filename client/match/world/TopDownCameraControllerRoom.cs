namespace Velmora.Client.Match;

/// <summary>Follows somebody through a garden in which nobody plays. The key C lets it stand still, and follow again.</summary>
public sealed class TopDownCameraControllerRoom : Component
{
    static readonly Living<TopDownCameraControllerRoom> own = new();
    public static TopDownCameraControllerRoom? Instance { get => own.Value; private set => own.Value = value; }

    /// <summary>The share of its way that it goes in a second.</summary>
    public float InterpolationSpeed = 1;

    public Vector2 BaseOffset;
    public EntityView? Target;
    public bool Enabled = true;

    protected override void OnCreate() => Instance = this;

    protected override void OnLateUpdate(float time)
    {
        if (App.Keys.IsPressed(Key.C)) Enabled = !Enabled;
        if (!Enabled || Target == null) return;
        var world = (World)Node;
        world.Center = world.Inside(Vector2.Lerp(world.Center, Target.Ground + BaseOffset, Math.Clamp(time * InterpolationSpeed, 0, 1)));
    }
}
