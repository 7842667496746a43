namespace Velmora.Client.Match;

/// <summary>
/// Moves a stick by swipes anywhere on the screen, while the tutorial explains it. Players don't have to touch the
/// stick itself.
/// </summary>
sealed class SwipeMask(AnalogStick stick) : Component
{
    bool isOpen;

    /// <summary>How far the stick has been moved at most since the mask was opened, 0 to 1.</summary>
    public float MaxDeflection { get; private set; }

    public bool IsOpen
    {
        get => isOpen;
        set
        {
            if (value && !isOpen) MaxDeflection = 0;
            isOpen = value;
            Node.Visible |= value;
        }
    }

    protected override void OnCreate() => ((Widget)Node).Touched += touch =>
    {
        stick.Touch(touch);
        MaxDeflection = Math.Max(MaxDeflection, stick.direction.Length());
    };

    // The mask stays visible until the player lifts their finger.
    protected override void OnUpdate(float time) => Node.Visible = isOpen || stick.isFingerDown;
}
