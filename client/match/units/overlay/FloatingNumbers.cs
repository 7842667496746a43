using Velmora.Screen.Drawing;

namespace Velmora.Client.Match;

public enum FloatingNumberType { Damage, Health, Coin, Immunity, PhysicalDamage, MagicDamage, TrueDamage }

/// <summary>The numbers that fly up from units: the size of a blow, its kind by the colour.</summary>
public sealed class FloatingNumbers : Component
{
    const float Life = .85f, Rise = 60, Pop = .12f, Fade = .25f;

    static readonly Color[] colours = [.. ((string[])["#FF9A8A", "#A8F08A", "#FFE27A", "#E6DAFF", "#FFB27A", "#D6B4FF", "#FFFFFF"]).Select(Colours.Parse)];

    /// <summary>Where the first, second, … number begins that flies over a unit, in units of the ground.</summary>
    static readonly Vector2[] startPositions = [new(0, .2f), new(-.2f, 0), new(.1f, -.2f), new(.2f, 0), new(-1, -2)];

    static readonly Random chance = new();

    readonly GameObjectPoolData feedbacksPool = new();
    readonly List<Flying> playing = [];

    struct Flying
    {
        public Widget Label;
        public EntityView View;
        public Vector2 From, Ground;
        public float Age, Size;
    }

    public static FloatingNumbers? Instance { get; private set; }

    protected override void OnCreate()
    {
        Instance = this;
        feedbacksPool.Init(() => App.Screens.Part("hud", "number"), Node.LayerOf(OverlayLayer.Numbers), 1);
        var style = ((Widget)feedbacksPool.pool[0]).Style;
        App.Soon.Text("+0123456789", style with { Colour = colours[0] });
    }

    protected override void OnDestroy()
    {
        if (Instance == this) Instance = null;
    }

    /// <summary>Numbers that fly over one unit at a time don't cover each other.</summary>
    public Vector2 Scatter(EntityView view)
    {
        int k = 0;
        foreach (var number in playing) if (number.View == view) k++;
        return startPositions[k > 4 ? k % 4 : k] + new Vector2(chance.NextSingle() * .6f - .3f, chance.NextSingle() * -.4f);
    }

    /// <param name="from">where it begins, from the unit's feet, in units of the ground</param>
    public void Play(FloatingNumberType type, int value, EntityView view, Vector2 from, float size)
    {
        if (view.LookAlpha <= 0) return;
        var label = (Widget)feedbacksPool.Get();
        label.Visible = true;
        label.Text = type switch
        {
            FloatingNumberType.Immunity => MenuManager.Localization("免疫"), FloatingNumberType.Coin => "+" + Numbers.Of(value), _ => Numbers.Of(Math.Abs(value)),
        };
        label.Style = label.Style with { Colour = colours[(int)type] };
        (label.Anchor, label.Pivot) = (Vector2.Zero, new(.5f));
        label.ToFront();
        playing.Add(new() { Label = label, View = view, From = from, Ground = view.Ground, Size = size });
        if (Screen.Trace.IsOn) Screen.Trace.Line($"number {type} {value}");
    }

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

    void Place(in Flying number)
    {
        if (EntityViews.Instance?.Node is not World world) return;
        float risen = 1 - MathF.Pow(1 - number.Age / Life, 3);
        number.Label.At = world.ToCanvas(number.Ground, number.From.Y) + new Vector2(number.From.X * world.Unit, -risen * Rise);
        number.Label.Scale = number.Size * (1 + .5f * Math.Max(0, 1 - number.Age / Pop));
        number.Label.Alpha = Math.Min(1, (Life - number.Age) / Fade);
    }
}
