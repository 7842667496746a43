using Velmora.Screen.Drawing;
using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

public enum FloatingNumberType { Damage, Health, Coin, Immunity, PhysicalDamage, MagicDamage, TrueDamage }

/// <summary>The numbers that fly up from units. Their colours show what they mean, such as damage or gold.</summary>
public sealed class FloatingNumbers : Component
{
    const float Life = .85f, Rise = 60, Pop = .12f, Fade = .25f, High = .8f, Gap = 14;

    /// <summary>Seconds within which damage of the same type, or healing, is added up in one number.</summary>
    const float Burst = .3f;

    static readonly Color[] colours = [.. ((string[])
        ["#FF9A8A", "#A8F08A", "#FFE27A", "#E6DAFF", "#FFB27A", "#D6B4FF", "#FFFFFF"]).Select(Colours.Parse)];

    /// <summary>
    /// Offsets to try if a number would cover another one, in widths and heights of the number. Offsets upwards come
    /// last, because the unit's bar would hide the number there.
    /// </summary>
    static readonly Vector2[] places =
    [
        Vector2.Zero, new(0, 1), new(0, 2), new(1, 0), new(-1, 0), new(1, 1), new(-1, 1), new(2, 0), new(-2, 0),
        new(0, -1), new(1, -1), new(-1, -1),
    ];

    readonly GameObjectPoolData feedbacksPool = new();
    readonly List<Flying> playing = [];

    struct Flying
    {
        public Widget Label;
        public EntityView View;
        public Vector2 From, Ground;

        /// <summary>The size of the number, and the offset at which it avoids other numbers, in canvas units.</summary>
        public Vector2 Room, Aside;
        public float Age, Size;
        public FloatingNumberType Type;
        public int Value;
    }

    static readonly SingletonComponent<FloatingNumbers> instance = new();
    public static FloatingNumbers? Instance { get => instance.Value; private set => instance.Value = value; }

    protected override void OnCreate()
    {
        Instance = this;
        feedbacksPool.Init(() => App.Screens.Part("hud", "number"), Node.LayerOf(OverlayLayer.Numbers), 1);
        var style = ((Widget)feedbacksPool.pool[0]).Style;
        App.Prerenderer.Text("+0123456789", style with { Colour = colours[0] });
    }

    /// <param name="from">where the number starts, relative to the unit's feet, in ground units</param>
    public void Play(FloatingNumberType type, int value, EntityView view, Vector2 from, float size)
    {
        if (view.LookAlpha <= 0) return;
        if (type is not (FloatingNumberType.Coin or FloatingNumberType.Immunity)) value += TakeBack(type, view);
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
        label.ToFront();
        Vector2 room = new((label.SizeFor(label.Size).X + Gap) * size, label.Style.Size * size * High);
        var number = new Flying
        {
            Label = label, View = view, From = from, Ground = view.Ground, Size = size, Room = room, Type = type,
            Value = value,
        };
        playing.Add(FindPlace(number));
        if (Screen.Trace.IsOn) Screen.Trace.Line($"number {type} {value}");
    }

    /// <summary>
    /// Removes the unit's latest number of this type, if it is recent, and returns its value. The next number includes
    /// it.
    /// </summary>
    int TakeBack(FloatingNumberType type, EntityView view)
    {
        int i = playing.Count - 1;
        while (i >= 0 && !(playing[i].View == view && playing[i].Type == type && playing[i].Age < Burst)) i--;
        if (i < 0) return 0;
        int value = playing[i].Value;
        feedbacksPool.Put(playing[i].Label);
        playing.RemoveAt(i);
        return value;
    }

    Flying FindPlace(Flying number)
    {
        // A unit that leaves gold is dead and has no bar.
        Vector2 direction = new(1, number.Type == FloatingNumberType.Coin ? -1 : 1);
        foreach (var place in places)
        {
            number.Aside = place * (number.Room + Vector2.One) * direction;                   // with a gap of 1 unit
            if (!IsTaken(number)) return number;
        }
        number.Aside = default;
        // There is no free place, so the numbers that the new one covers disappear early.
        for (int i = 0; i < playing.Count; i++)
            if (Covers(number, playing[i]))
                playing[i] = playing[i] with { Age = Math.Max(playing[i].Age, Life - Fade) };
        return number;
    }

    /// <summary>Returns whether the number would cover another one. Numbers that are fading don't count.</summary>
    bool IsTaken(in Flying number)
    {
        foreach (var other in playing)
            if (other.Age < Life - Fade && Covers(number, other)) return true;
        return false;
    }

    /// <summary>
    /// Returns whether two numbers will overlap while they rise. The older number has risen farther, and the area
    /// between the two counts, too.
    /// </summary>
    static bool Covers(in Flying number, in Flying other)
    {
        var ahead = new Vector2(0, Risen(other));
        var distance = Vector2.Abs(Beginning(other) + other.Aside - ahead / 2 - Beginning(number) - number.Aside);
        var needed = (other.Room + number.Room + ahead) / 2;
        return distance.X < needed.X && distance.Y < needed.Y;
    }

    static float Risen(in Flying number) => Rise * (1 - MathF.Pow(1 - number.Age / Life, 3));

    protected override void OnLateUpdate(float time)
    {
        for (int i = playing.Count - 1; i >= 0; i--)
        {
            var number = playing[i];
            number.Age += time;
            if (number.Age >= Life)
            {
                feedbacksPool.Put(number.Label);
                playing.RemoveAt(i);
                continue;
            }
            if (!number.View.IsDestroyed && number.View.Parent != null) number.Ground = number.View.Ground;
            playing[i] = number;
            Place(number);
        }
    }

    static Vector2 Beginning(in Flying number)
    {
        if (EntityViews.Instance?.Node is not World world) return default;
        return world.ToCanvas(number.Ground, number.From.Y) + new Vector2(number.From.X * world.Unit, 0);
    }

    void Place(in Flying number)
    {
        number.Label.Position = Beginning(number)
            + number.Aside * Ease.Out.Apply(Math.Min(1, number.Age / Pop)) - new Vector2(0, Risen(number));
        number.Label.Scale = number.Size * (1 + .5f * Math.Max(0, 1 - number.Age / Pop));
        number.Label.Alpha = Math.Min(1, (Life - number.Age) / Fade);
    }
}
