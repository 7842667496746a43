namespace Velmora.Client.Core;

/// <summary>Makes a button shrink while it is pressed, more than buttons do by default.</summary>
public sealed class ButtonEffect : Component
{
    public float scaleFactor = .9f;

    Widget btn = null!;
    float scale;
    bool isPointerDown;

    protected override void OnCreate()
    {
        btn = (Widget)Node;
        scale = btn.Scale;
        btn.PressedScale = 1;
        btn.Touched += OnTouch;
    }

    protected override void OnDestroy() => btn.Touched -= OnTouch;

    void OnTouch(Touch touch)
    {
        if (touch.Phase == TouchPhase.Down && btn.IsActive && !isPointerDown)
            (isPointerDown, btn.Scale) = (true, scale * scaleFactor);
        // A button that has become inactive under the finger grows back, too.
        if (touch.Phase is TouchPhase.Up or TouchPhase.Cancel && isPointerDown)
            (isPointerDown, btn.Scale) = (false, scale);
    }
}
