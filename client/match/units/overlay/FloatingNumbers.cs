using Velmora.Screen.Drawing;
using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>What a floating number shows. Each type has a colour.</summary>
public enum FloatingNumberType { Damage, Health, Coin, Immunity, PhysicalDamage, MagicDamage, TrueDamage }

/// <summary>The numbers that fly up from units. Their colours show what they mean, such as damage or gold.</summary>
public sealed class FloatingNumbers : Component
{
    /// <summary>
    /// Seconds for which a number is visible, for which it is larger at first, and for which it fades at the end.
    /// </summary>
    const float Lifetime = .85f, PopTime = .12f, FadeTime = .25f;

    const float RiseHeight = 60, Gap = 14;      // how far a number rises, and the space beside it, in canvas units
    const float HeightFactor = .8f;             // height of the digits, relative to the font size

    /// <summary>Seconds within which damage of the same type, or healing, is added up in one number.</summary>
    const float AddUpTime = .3f;

    /// <summary>The colours, in the order of <see cref="FloatingNumberType"/>.</summary>
    static readonly Color[] colours = [.. ((string[])
        ["#FF9A8A", "#A8F08A", "#FFE27A", "#E6DAFF", "#FFB27A", "#D6B4FF", "#FFFFFF"]).Select(Colours.Parse)];

    /// <summary>
    /// Offsets to try if a number would cover another one, in widths and heights of the number. Offsets upwards come
    /// last, because the unit's bar would hide the number there.
    /// </summary>
    static readonly Vector2[] alternativePlaces =
    [
        Vector2.Zero, new(0, 1), new(0, 2), new(1, 0), new(-1, 0), new(1, 1), new(-1, 1), new(2, 0), new(-2, 0),
        new(0, -1), new(1, -1), new(-1, -1),
    ];

    readonly GameObjectPoolData feedbacksPool = new();                      // creates and reuses the labels
    readonly List<FlyingNumber> flyingNumbers = [];

    struct FlyingNumber
    {
        public Widget Label;
        public EntityView View;
        public Vector2 Start, Ground;

        /// <summary>The size of the number, and the offset at which it avoids other numbers, in canvas units.</summary>
        public Vector2 Extent, Offset;
        public float Age, Size;
        public FloatingNumberType Type;
        public int Value;
    }

    static readonly SingletonComponent<FloatingNumbers> instance = new();
    public static FloatingNumbers? Instance { get => instance.Value; private set => instance.Value = value; }

    protected override void OnCreate()
    {
        Instance = this;
        feedbacksPool.Init(() => App.Screens.BuildPart("hud", "number"), Node.LayerOf(OverlayLayer.Numbers), 1);
        var style = ((Widget)feedbacksPool.pool[0]).Style;
        App.Prerenderer.PrepareText("+0123456789", style with { Colour = colours[0] });
    }

    /// <param name="start">where the number starts, relative to the unit's feet, in ground units</param>
    public void Play(FloatingNumberType type, int value, EntityView view, Vector2 start, float size)
    {
        if (view.LookAlpha <= 0) return;
        if (type is not (FloatingNumberType.Coin or FloatingNumberType.Immunity))
            value += RemoveRecentNumber(type, view);
        var label = (Widget)feedbacksPool.Get();
        label.Visible = true;
        label.Text = type switch
        {
            FloatingNumberType.Immunity => MenuManager.Localization("免疫"),
            FloatingNumberType.Coin => "+" + Numbers.Format(value),
            _ => Numbers.Format(Math.Abs(value)),
        };
        label.Style = label.Style with { Colour = colours[(int)type] };
        label.Anchor = Vector2.Zero;
        label.Pivot = new(.5f);
        label.MoveToFront();
        Vector2 extent = new((label.GetSizeForText(label.Size).X + Gap) * size, label.Style.Size * size * HeightFactor);
        var number = new FlyingNumber
        {
            Label = label, View = view, Start = start, Ground = view.Ground, Size = size, Extent = extent, Type = type,
            Value = value,
        };
        flyingNumbers.Add(Place(number));
        if (Screen.Trace.IsOn) Screen.Trace.WriteLine($"number {type} {value}");
    }

    /// <summary>
    /// Removes the unit's latest number of this type, if it is recent, and returns its value. The next number includes
    /// this value.
    /// </summary>
    int RemoveRecentNumber(FloatingNumberType type, EntityView view)
    {
        int i = flyingNumbers.FindLastIndex(number =>
            number.View == view && number.Type == type && number.Age < AddUpTime);
        if (i < 0) return 0;
        int value = flyingNumbers[i].Value;
        feedbacksPool.Put(flyingNumbers[i].Label);
        flyingNumbers.RemoveAt(i);
        return value;
    }

    /// <summary>Places a new number. If no place is free, the numbers that it covers disappear early.</summary>
    FlyingNumber Place(FlyingNumber number)
    {
        // Gold moves up to find a place, because a dead unit has no bar. All other numbers move down first.
        Vector2 direction = new(1, number.Type == FloatingNumberType.Coin ? -1 : 1);
        foreach (var place in alternativePlaces)
        {
            number.Offset = place * (number.Extent + Vector2.One) * direction;                   // with a gap of 1 unit
            if (!IsTaken(number)) return number;
        }
        number.Offset = default;
        for (int i = 0; i < flyingNumbers.Count; i++)
            if (Covers(number, flyingNumbers[i]))
                flyingNumbers[i] = flyingNumbers[i] with { Age = Math.Max(flyingNumbers[i].Age, Lifetime - FadeTime) };
        return number;
    }

    /// <summary>Returns whether the number would cover another one. Numbers that are fading don't count.</summary>
    bool IsTaken(in FlyingNumber number)
    {
        foreach (var other in flyingNumbers)
            if (other.Age < Lifetime - FadeTime && Covers(number, other)) return true;
        return false;
    }

    /// <summary>
    /// Returns whether two numbers will overlap while they rise. The older number has risen farther, and the area
    /// between the two counts, too.
    /// </summary>
    static bool Covers(in FlyingNumber number, in FlyingNumber other)
    {
        var riseDifference = new Vector2(0, GetRise(other));
        var otherMiddle = GetStartPosition(other) + other.Offset - riseDifference / 2;
        var distance = Vector2.Abs(otherMiddle - GetStartPosition(number) - number.Offset);
        var minDistance = (other.Extent + number.Extent + riseDifference) / 2;
        return distance.X < minDistance.X && distance.Y < minDistance.Y;
    }

    static float GetRise(in FlyingNumber number) => RiseHeight * (1 - MathF.Pow(1 - number.Age / Lifetime, 3));

    protected override void OnLateUpdate(float time)
    {
        for (int i = flyingNumbers.Count - 1; i >= 0; i--)
        {
            var number = flyingNumbers[i];
            number.Age += time;
            if (number.Age >= Lifetime)
            {
                feedbacksPool.Put(number.Label);
                flyingNumbers.RemoveAt(i);
                continue;
            }
            if (!number.View.IsDestroyed && number.View.Parent != null) number.Ground = number.View.Ground;
            flyingNumbers[i] = number;
            PlaceLabel(number);
        }
    }

    static Vector2 GetStartPosition(in FlyingNumber number)
    {
        if (EntityViews.Instance?.Node is not World world) return default;
        return world.ToCanvas(number.Ground, number.Start.Y) + new Vector2(number.Start.X * world.Unit, 0);
    }

    void PlaceLabel(in FlyingNumber number)
    {
        number.Label.Position = GetStartPosition(number)
            + number.Offset * Ease.Out.Apply(Math.Min(1, number.Age / PopTime)) - new Vector2(0, GetRise(number));
        number.Label.Scale = number.Size * (1 + .5f * Math.Max(0, 1 - number.Age / PopTime));
        number.Label.Alpha = Math.Min(1, (Lifetime - number.Age) / FadeTime);
    }
}
