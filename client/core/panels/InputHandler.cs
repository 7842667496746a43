/*
 * Touch notes when a press starts and ends, while OnUpdate measures its length, so a long press
 * fires before the release.
 */
namespace Velmora.Client.Core;

/// <summary>Distinguishes taps on a widget from long presses.</summary>
public sealed class InputHandler : Component
{
    public float longPressDuration = .5f;
    public event Action? onClick, onLongPress;

    double pressStartTime;
    bool isPointerDown, isLongPressing;

    protected override void OnCreate() => ((Widget)Node).Touched += Touch;
    protected override void OnDestroy() => ((Widget)Node).Touched -= Touch;

    void Touch(Touch touch)
    {
        if (touch.Phase == TouchPhase.Down)
        {
            pressStartTime = App.Time;
            isPointerDown = true;
            isLongPressing = false;
        }
        if (touch.Phase is not (TouchPhase.Up or TouchPhase.Cancel)) return;
        isPointerDown = false;
        // A cancelled touch, or one whose long press has already fired, ends without a click.
        if (!isLongPressing && touch.Phase == TouchPhase.Up) onClick?.Invoke();
    }

    protected override void OnUpdate(float time)
    {
        // isLongPressing stays set until the next Down, which limits onLongPress to once per
        // press.
        if (!isPointerDown || isLongPressing || App.Time - pressStartTime <= longPressDuration) return;
        isLongPressing = true;
        onLongPress?.Invoke();
    }
}
