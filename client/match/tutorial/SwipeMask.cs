namespace Velmora.Client.Match;

/// <summary>While a stick is explained, a swipe anywhere on the screen moves it: nobody has to hit it yet.</summary>
sealed class SwipeMask(AnalogStick stick) : Component
{
    bool isOpen;

    public bool IsOpen
    {
        get => isOpen;
        set
        {
            isOpen = value;
            Node.Visible |= value;
        }
    }

    protected override void OnCreate() => ((Widget)Node).Touched += stick.Touch;

    // It stays under a finger that is still swiping.
    protected override void OnUpdate(float time) => Node.Visible = isOpen || stick.isFingerDown;
}
