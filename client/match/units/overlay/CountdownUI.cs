using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The panel with the seconds until the local hero respawns. The ring around the number gets shorter.
/// </summary>
public sealed class CountdownUI : Component
{
    Widget ring = null!;

    /// <summary>Widgets that this panel replaces, because only a living hero needs them.</summary>
    Node? livingHeroWidgets;

    static readonly SingletonComponent<CountdownUI> instance = new();
    public static CountdownUI? Instance { get => instance.Value; private set => instance.Value = value; }

    protected override void OnCreate()
    {
        Instance = this;
        ring = Node.Find<Widget>("wait");
        livingHeroWidgets = Scene.Root.FindOrNull("alive");
    }

    public void Show(bool isDead)
    {
        if (Node.Visible == isDead) return;
        Node.Visible = isDead;
        if (livingHeroWidgets != null) livingHeroWidgets.Visible = !isDead;
        if (isDead) App.Tweens.Run(Node, .25f, t => Node.Scale = .8f + .2f * t, Ease.OutBack);
    }

    protected override void OnUpdate(float time)
    {
        var hero = GameManager.GetLocalPlayer();
        if (MatchSimulation.Predicted is not { } frame || !frame.Has<CharacterData>(hero)) return;
        ref readonly var unit = ref frame.Get<CharacterData>(hero);
        var secondsLeft = FpMath.Max(0, unit.Cooldown);
        ring.Fill = Fp.SafeDiv(secondsLeft, secondsLeft + unit.TimeSinceCooldown).ToFloat();
    }
}
