using Velmora.Screen.Drawing;
using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>
/// A small window that fades in and out. While it is open, the rest of the panel is dimmed and takes no touches.
/// </summary>
public class Popup : Component
{
    const string Opened = "Open", Closed = "Close";
    const float Seconds = .2f;

    readonly Animator motion = new();
    Widget? m_background;

    public Color backgroundColor = Colours.Parse("#0A0A0A99");

    /// <summary>Whether to dim the rest of the panel while the popup is open.</summary>
    public bool createBackground = true;

    protected override void OnCreate()
    {
        Node.Attach(motion).Add(Opened, Seconds, t => (Node.Scale, Node.Alpha) = (.9f + .1f * Ease.OutBack.Apply(t), t))
            .Add(Closed, Seconds, t => (Node.Alpha, Node.Visible) = (1 - t, t < 1));
        Node.Visible = false;
    }

    protected override void OnDestroy() => RemoveBackground();

    public void Center() => Node.Position = Vector2.Zero;

    public void Open()
    {
        Node.Visible = true;
        if (motion.CurrentState == Opened) return;
        motion.Play(Opened);
        GUISoundManager.Instance?.PlayCardWooshSound();
        if (createBackground) AddBackground();
    }

    public void Hide()
    {
        if (motion.CurrentState != Opened) return;
        motion.Play(Closed);
        RemoveBackground();
    }

    void AddBackground() =>
        m_background = Node.AddBehind(new Widget
        {
            Look = "fill/#FFFFFF",
            Tint = backgroundColor,
            Size = Node.Parent!.DesignSize,
            Grow = Vector2.One,
            TakesTouches = true
        });

    void RemoveBackground()
    {
        m_background?.Destroy();
        m_background = null;
    }
}
