using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Fades controls that the player doesn't use, or can't use at the moment.</summary>
public sealed partial class InputManager
{
    /// <summary>
    /// Seconds for which the player must use only the keyboard until the sticks fade; the share of their opacity that
    /// remains; and the change of opacity per second while controls fade.
    /// </summary>
    const float KeyboardOnlyTime = 5, FadedAlphaFactor = .25f, FadeRate = 4;
    static readonly Key[] matchKeys = [Key.Up, Key.Down, Key.Left, Key.Right, Key.Space, Key.Q, Key.W, Key.E];
    static readonly Color deadTint = new(128, 116, 150);

    (Node Node, float Alpha)[] sticks = [];
    float keyboardTime;
    bool hasDeadTint;

    void FadeUnusedControls(float time, in CharacterData unit)
    {
        if (sticks.Length == 0)
        {
            Node[] nodes = [inputMove.dpadCosmetic!, cornerMove.Node, cornerMove2.Node];
            sticks = [.. nodes.Select(static node => (node, node.Alpha))];
        }
        if (inputMove.isFingerDown || cornerMove.isFingerDown || cornerMove2.isFingerDown) keyboardTime = 0;
        else if (keyboardTime > 0 || Array.Exists(matchKeys, App.Keys.IsDown)) keyboardTime += time;
        foreach (var (stick, alpha) in sticks)
        {
            bool isUnused = keyboardTime > KeyboardOnlyTime && !MatchComponents.HasLessons
                || unit.IsDead && stick == inputMove.dpadCosmetic;
            bool isFaded = isUnused && !stick.Bounds.Contains(App.Stage.Mouse);
            stick.Alpha = isFaded ? Math.Max(alpha * FadedAlphaFactor, stick.Alpha - time * FadeRate) : alpha;
        }
        for (int i = 0; i < skillButtons.Length; i++)
            specialEffects[i].FadeOverHero(HidesHero(skillButtons[i].Node.Bounds), time);
        FadeOverHeroes(time);
        if (hasDeadTint == unit.IsDead) return;
        hasDeadTint = unit.IsDead;
        foreach (var button in (UniversalButton[])[.. AttackButtons, backToCityButton, recoveryButton])
            Tint((Widget)button.Node, hasDeadTint ? deadTint : Color.White);
    }

    /// <summary>
    /// IDs of widgets that become translucent while a hero is behind them. Clock and score aren't among them, because
    /// they must stay readable.
    /// </summary>
    static readonly string[] informativeWidgetIds =
    [
        "minimap", "miniHeroItems", "own", "messageButton", "statisticsBtn", "settingBtn", "shopBtn", "mask",
        "attackSignal", "defendSignal", "gatherSignal", "quickMessageBroadcast", "scrollMsg",
        "tipsObj", "skipTutorialObj",
    ];

    /// <summary>Opacity of a widget while a hero is behind it.</summary>
    const float AlphaOverHeroes = .4f;
    Node[]? informativeWidgets;

    void FadeOverHeroes(float time)
    {
        informativeWidgets ??= [.. informativeWidgetIds.SelectMany(Scene.Root.FindAll<Node>)];
        foreach (var widget in informativeWidgets)
        {
            if (widget.IsShown) FadeOverHero(widget, HidesHero(widget.Bounds), time);
        }
    }

    internal static void FadeOverHero(Node widget, bool isOverHero, float time)
    {
        float change = (isOverHero ? -time : time) * FadeRate;
        widget.Alpha = Math.Clamp(widget.Alpha + change, AlphaOverHeroes, 1);
    }

    /// <summary>Returns whether a hero is behind this area of the screen.</summary>
    static bool HidesHero(Box area)
    {
        if (EntityViews.Instance is not { } views) return false;
        for (int i = 0; i < views.Count; i++)
            if (views[i] is CharacterEntityView { Type: UnitType.Hero, HasFallen: false, BodyAlpha: > 0 } hero
                && !hero.FigureBounds.Intersect(area).IsEmpty)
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
