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
        // A button that becomes inactive while it is pressed stays small until its next release as an active button.
        if (!btn.IsActive) return;
        if (touch.Phase == TouchPhase.Down && !isPointerDown)
        {
            isPointerDown = true;
            btn.Scale = scale * scaleFactor;
        }
        if (touch.Phase is TouchPhase.Up or TouchPhase.Cancel)
        {
            isPointerDown = false;
            btn.Scale = scale;
        }
    }
}
