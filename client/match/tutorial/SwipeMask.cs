namespace Velmora.Client.Match;

/// <summary>
/// While the tutorial explains a stick, a swipe anywhere on the screen moves it. Players don't have to hit it yet.
/// </summary>
sealed class SwipeMask(AnalogStick stick) : Component
{
    bool isOpen;

    /// <summary>The farthest that the stick has been moved since the mask was opened, 0 to 1.</summary>
    public float Swiped { get; private set; }

    public bool IsOpen
    {
        get => isOpen;
        set
        {
            if (value && !isOpen) Swiped = 0;
            isOpen = value;
            Node.Visible |= value;
        }
    }

    protected override void OnCreate() => ((Widget)Node).Touched += touch =>
    {
        stick.Touch(touch);
        Swiped = Math.Max(Swiped, stick.direction.Length());
    };

    // The mask stays until a finger that is still swiping is lifted.
    protected override void OnUpdate(float time) => Node.Visible = isOpen || stick.isFingerDown;
}
