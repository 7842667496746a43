using Velmora.Screen.Motion;

namespace Velmora.Client.Match;

/// <summary>Animates paws that repeat a gesture, so that players copy it.</summary>
static class GestureHints
{
    const float TapTime = .9f, SwipeTime = 1.5f, PawDistance = 26;
    static readonly Vector2 swipe = new(250, -56);

    /// <summary>Taps in the direction in which the paw points.</summary>
    public static void Tap(Widget hand)
    {
        var startPosition = hand.Position;
        float angle = hand.Rotation * MathF.PI / 180;
        var offset = new Vector2(MathF.Sin(angle), -MathF.Cos(angle)) * PawDistance;
        Repeat(hand, TapTime, t => hand.Position = startPosition + offset * MathF.Pow(MathF.Sin(t * MathF.PI), 4));
    }

    /// <summary>Moves the paw along the trail beside it.</summary>
    public static void Swipe(Node hand)
    {
        var paw = hand.Find<Widget>("paw");
        var startPosition = paw.Position;
        var path = paw.Flip ? swipe with { X = -swipe.X } : swipe;
        Repeat(hand, SwipeTime, t =>
        {
            paw.Position = startPosition + path * Ease.InOut.Apply(Math.Min(1, t * 1.4f));
            paw.Alpha = Math.Clamp((1 - t) * 5, 0, 1);
        });
    }

    /// <summary>Moves an arrow forward and back, repeatedly.</summary>
    public static void Drift(Node arrow)
    {
        var startPosition = arrow.Position;
        Repeat(arrow, SwipeTime,
            t => arrow.Position = startPosition + new Vector2(PawDistance * MathF.Sin(t * MathF.PI), 0));
    }

    static void Repeat(Node hand, float seconds, Action<float> step) =>
        hand.Attach(new Animator()).Add("show", seconds, step, loops: true).Play("show");
}
