using Velmora.Screen.Motion;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The panel with the seconds until the local hero comes back, in a ring that runs out with them.</summary>
public sealed class CountdownUI : Component
{
    Widget ring = null!;
    float longest;

    static readonly Own<CountdownUI?> own = new();
    public static CountdownUI? Instance { get => own.Value; private set => own.Value = value; }

    protected override void OnCreate() => (Instance, ring) = (this, Node.Find<Widget>("wait"));

    protected override void OnDestroy()
    {
        if (Instance == this) Instance = null;
    }

    public void Show(bool isDead)
    {
        if (Node.Visible == isDead) return;
        Node.Visible = isDead;
        longest = 0;
        if (isDead) App.Tweens.Run(Node, .25f, t => Node.Scale = .8f + .2f * t, Ease.OutBack);
    }

    protected override void OnUpdate(float time)
    {
        var hero = GameManager.GetLocalPlayer();
        if (MatchSimulation.Predicted is not { } frame || !frame.Has<CharacterData>(hero)) return;
        float left = Math.Max(0, frame.Get<CharacterData>(hero).Cooldown.ToFloat());
        longest = Math.Max(longest, left);
        ring.Fill = longest > 0 ? left / longest : 0;
    }
}
