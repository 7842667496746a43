using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>The panel with the seconds until the local hero comes back.</summary>
public sealed class CountdownUI : Component
{
    public static CountdownUI? Instance { get; private set; }

    protected override void OnCreate() => Instance = this;

    protected override void OnDestroy()
    {
        if (Instance == this) Instance = null;
    }

    public void Show(bool isDead)
    {
        if (Node.Visible == isDead) return;
        Node.Visible = isDead;
        if (isDead) App.Tweens.Run(Node, .25f, t => Node.Scale = .8f + .2f * t, Ease.OutBack);
    }
}
