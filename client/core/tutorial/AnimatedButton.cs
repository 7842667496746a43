using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>A button that runs its action a moment after the tap, while its press animation plays.</summary>
public sealed class AnimatedButton : Component
{
    const float Delay = .1f;

    public bool interactable = true;

    /// <summary>Whether the button acts when the finger lifts instead of when it touches.</summary>
    public bool useClickInsteadDown;
    public string clickSound = "";
    public event Action? onClick;

    readonly Animator animator = new();

    protected override void OnCreate()
    {
        var button = (Widget)Node;
        button.IsQuiet = true;
        button.Touched += touch => { if (touch.Phase == TouchPhase.Down && !useClickInsteadDown) Press(); };
        button.Clicked += () => { if (useClickInsteadDown) Press(); };
        Node.Attach(animator).Add("Press", Delay * 2, t => Node.Scale = 1 - .1f * MathF.Sin(t * MathF.PI))
            .AddTrigger("Pressed", "Press");
    }

    void Press()
    {
        if (!interactable || !Node.IsActive) return;
        animator.SetTrigger("Pressed");
        App.Scheduler.After(Node, Delay, () =>
        {
            Click();
            if (App.Sound.Has(clickSound)) App.Sound.Play(clickSound);
        });
    }

    public void Click() => onClick?.Invoke();
}
