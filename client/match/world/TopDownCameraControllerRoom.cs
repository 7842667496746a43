namespace Velmora.Client.Match;

/// <summary>The camera for a garden without a match. It follows a unit. The C key stops and restarts it.</summary>
public sealed class TopDownCameraControllerRoom : Component
{
    static readonly SingletonComponent<TopDownCameraControllerRoom> instance = new();
    public static TopDownCameraControllerRoom? Instance { get => instance.Value; private set =>
        instance.Value = value; }

    /// <summary>Share of the remaining distance that the camera covers per second.</summary>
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
        float share = Math.Clamp(time * InterpolationSpeed, 0, 1);
        world.Center = world.ClampCenter(Vector2.Lerp(world.Center, Target.Ground + BaseOffset, share));
    }
}
