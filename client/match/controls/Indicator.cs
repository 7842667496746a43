using Velmora.Screen.Drawing;
using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>Marks on the ground that show where a held skill will hit.</summary>
public sealed class Indicator : Component
{
    /// <summary>
    /// Ground units: width of the arrows, distance and size of the small arrowhead in front of the hero, and length of
    /// the arrow for an unlimited range.
    /// </summary>
    const float ArrowWidth = 2, HeadingOffset = 1.3f, HeadingSize = .8f, FarLength = 30;

    /// <summary>Seconds for which the range of an attack without a target is shown.</summary>
    const float MissTime = .9f;

    /// <summary>
    /// The look of the ring that shows the hero's own range. It is thin and white, because red marks mean danger.
    /// </summary>
    const string OwnRangeLook = "own_reach";

    World World => (World)Node;

    /// <summary>Whether marks are shown. The practice settings can turn them off.</summary>
    public bool isCanShow = true;

    /// <summary>
    /// Whether these marks are shown: the area that a skill will hit, an arrow as long as the range, and an arrow for
    /// an unlimited range.
    /// </summary>
    bool isTriggerShown, isArrowShown, isUnlimitShown;
    float lightColorRange;                              // radius of the ring around the hero; 0 if it isn't shown
    float missRange, missAlpha, triggerScale, arrowRange, height;
    Vector2 position, triggerPosition, direction = Vector2.UnitX;

    internal bool IsMissShown => missAlpha > 0;
    internal bool IsAimShown => lightColorRange > 0 || isUnlimitShown;

    static readonly SingletonComponent<Indicator> instance = new();
    public static Indicator? Instance { get => instance.Value; private set => instance.Value = value; }

    protected override void OnCreate()
    {
        Instance = this;
        Node.Attach(new Listener(EventTypeName.SKILL_INDICATOR_TOGGLE, Toggle));
    }

    void Toggle(UEvent e) => isCanShow = ((BoolData)e.eventParams!).value;

    public void Hide()
    {
        isTriggerShown = isArrowShown = isUnlimitShown = false;
        lightColorRange = 0;
    }

    /// <param name="height">height of the shot above the ground, in ground units</param>
    public void SetPosition(Vector2 ground, float height = 0) => (position, this.height) = (ground, height);

    /// <summary>Sets the direction of both arrows.</summary>
    public void SetArrowAndUnlimitIndicatorRotation(Vector2 aim)
    {
        if (aim != Vector2.Zero) direction = aim;
    }

    /// <summary>Shows a ring around the hero.</summary>
    public void ShowLightColorRange(float range)
    {
        if (isCanShow) lightColorRange = range;
    }

    /// <summary>Shows a ring around the hero, and the area that will be hit.</summary>
    /// <param name="scale">diameter of the area that will be hit, in ground units</param>
    public void ShowTriggerAndLightColorRange(float range, float scale, Vector2 areaCentre)
    {
        if (!isCanShow) return;
        lightColorRange = range;
        isTriggerShown = true;
        triggerScale = scale;
        triggerPosition = areaCentre;
    }

    /// <summary>Shows a ring around the hero, and an arrow as long as its radius.</summary>
    public void ShowArrowAndLightColorRange(float range)
    {
        if (!isCanShow) return;
        lightColorRange = range;
        isArrowShown = true;
        arrowRange = range;
    }

    /// <summary>Shows an arrow for a skill with an unlimited range.</summary>
    public void ShowUnlimitIndicator()
    {
        if (isCanShow) isUnlimitShown = true;
    }

    /// <summary>Shows the range of an attack or skill for a moment, because it has found no target.</summary>
    public void ShowMiss(float range)
    {
        if (!isCanShow) return;
        App.Tweens.Kill(this);
        App.Tweens.Run(this, MissTime, t => (missRange, missAlpha) = (range, 1 - t), Ease.In);
    }

    internal void Draw(Painter painter)
    {
        if (IsMissShown) World.DrawRing(painter, OwnRangeLook, position, missRange, Color.White * missAlpha);
        if (lightColorRange > 0) World.DrawRing(painter, OwnRangeLook, position, lightColorRange, Color.White, height);
        if (isTriggerShown) World.DrawRing(painter, "spot", triggerPosition, triggerScale / 2, Color.White);
        if (isArrowShown)
        {
            World.DrawArrow(painter, "way", position, direction, 0, new(arrowRange, ArrowWidth), height);
            World.DrawArrow(painter, "heading", position, direction, HeadingOffset, new(HeadingSize), height);
        }
        if (isUnlimitShown) World.DrawArrow(painter, "far_way", position, direction, 0, new(FarLength, ArrowWidth),
            height);
    }
}
