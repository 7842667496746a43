using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Fades controls that the player doesn't use, or can't use at the moment.</summary>
public sealed partial class InputManager
{
    /// <summary>
    /// Seconds of playing with only the keyboard until the sticks fade; the share of their opacity that remains; and
    /// the change of opacity per second while controls fade.
    /// </summary>
    const float KeysAlone = 5, Rested = .25f, Haste = 4;
    static readonly Key[] playing = [Key.Up, Key.Down, Key.Left, Key.Right, Key.Space, Key.Q, Key.W, Key.E];
    static readonly Color idle = new(128, 116, 150);

    (Node Node, float Alpha)[] sticks = [];
    float keysFor;
    bool isIdle;

    void Rest(float time, in CharacterData unit)
    {
        if (sticks.Length == 0)
        {
            Node[] nodes = [inputMove.dpadCosmetic!, cornerMove.Node, cornerMove2.Node];
            sticks = [.. nodes.Select(static node => (node, node.Alpha))];
        }
        if (inputMove.isFingerDown || cornerMove.isFingerDown || cornerMove2.isFingerDown) keysFor = 0;
        else if (keysFor > 0 || Array.Exists(playing, App.Keys.IsDown)) keysFor += time;
        foreach (var (stick, alpha) in sticks)
        {
            bool isUnused = keysFor > KeysAlone && !MatchComponents.HasLessons
                || unit.IsDead && stick == inputMove.dpadCosmetic;
            bool rests = isUnused && !stick.Bounds.Contains(App.Stage.Mouse);
            stick.Alpha = rests ? Math.Max(alpha * Rested, stick.Alpha - time * Haste) : alpha;
        }
        for (int i = 0; i < skillButtons.Length; i++)
            specialEffects[i].ShowThrough(HidesHero(skillButtons[i].Node.Bounds), time);
        FadeOverHeroes(time);
        if (isIdle == unit.IsDead) return;
        isIdle = unit.IsDead;
        foreach (var button in (UniversalButton[])[.. AttackButtons, backToCityButton, recoveryButton])
            Tint((Widget)button.Node, isIdle ? idle : Color.White);
    }

    /// <summary>
    /// IDs of widgets that become translucent while a hero is behind them. Clock and score aren't among them, because
    /// they must stay readable.
    /// </summary>
    static readonly string[] informative =
    [
        "minimap", "miniHeroItems", "own", "messageButton", "statisticsBtn", "settingBtn", "shopBtn", "mask",
        "attackSignal", "defendSignal", "gatherSignal", "quickMessageBroadcast", "scrollMsg",
        "tipsObj", "skipTutorialObj",
    ];
    /// <summary>Opacity of these widgets while a hero is behind them.</summary>
    const float Through = .4f;
    Node[]? screens;

    void FadeOverHeroes(float time)
    {
        screens ??= [.. informative.SelectMany(Scene.Root.FindAll<Node>)];
        foreach (var screen in screens)
        {
            if (!screen.IsShown) continue;
            float change = (HidesHero(screen.Bounds) ? -time : time) * Haste;
            screen.Alpha = Math.Clamp(screen.Alpha + change, Through, 1);
        }
    }

    /// <summary>Returns whether a hero is behind this area of the screen.</summary>
    static bool HidesHero(Box button)
    {
        if (EntityViews.Instance is not { } views) return false;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Hero, HasFallen: false, BodyAlpha: > 0 } hero
                && !hero.Figure.Intersect(button).IsEmpty)
                return true;
        return false;
    }

    static void Tint(Widget button, Color colour)
    {
        button.Tint = colour;
        foreach (var child in button.Children)
            if (child is Widget { Look: not "", Text: "" } picture) picture.Tint = colour;
    }
}
