using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// A present flies to where it belongs: coins to the purse, which counts them as they come, experience to the level. Where a screen shows
/// no such place, nothing flies.
/// </summary>
static class Flight
{
    const int Pieces = 8;
    const float Size = 64, Spread = 90, Lasts = .7f, Pause = .05f;

    /// <summary>Seconds in which it leaps out of its box, and for which one sees how much it is.</summary>
    const float Leaping = .35f, Seen = .6f;

    static readonly IReadOnlyDictionary<string, string> places =
        new Dictionary<string, string> { ["goldCoins"] = "coinTxt", ["voucher"] = "voucherTxt", ["cash"] = "cashTxt", ["experience"] = "PlayerLvlText" };

    /// <summary>As long as somebody looks at it the purse doesn't count it yet; at most for so many seconds.</summary>
    const float LongestLook = 30;

    static Node? PlaceOf(Scene scene, RewardInfo present) =>
        places.TryGetValue(present.type, out var id) ? scene.Root.FindAll<Node>(id).FindLast(static node => node.IsShown) : null;

    /// <summary>He has it, and sees it first. When he has seen it, it is sent.</summary>
    public static void Hold(Scene scene, RewardInfo present)
    {
        if (PlaceOf(scene, present) is { } place) Purse.Await(place, LongestLook);
    }

    /// <param name="from">in canvas units, as <see cref="Node.Place"/> has it</param>
    /// <param name="wait">seconds until it sets out</param>
    public static void Send(Scene scene, RewardInfo present, Vector2 from, float wait = 0)
    {
        if (PlaceOf(scene, present) is not { } place) return;
        Purse.Await(place, wait + Lasts);
        var random = new Random();
        for (int i = 0; i < Pieces; i++)
        {
            var piece = scene.Root.Add(new Widget { Look = present.icon, Size = new(Size), Anchor = Vector2.Zero, At = from, Alpha = 0 });
            var aside = from + new Vector2(random.NextSingle() - .5f, random.NextSingle() - .5f) * 2 * Spread;
            scene.App.Tweens.Run(piece, Lasts, t =>
            {
                (piece.Alpha, piece.Scale) = (Math.Min(1, t * 8), 1 - .4f * t);
                // First apart, then all to one place.
                piece.At = Vector2.Lerp(Vector2.Lerp(from, aside, Math.Min(1, t * 3)), place.Place.Middle, t * t);
            }, Ease.InOut, wait: wait + i * Pause, then: piece.Destroy);
        }
    }

    /// <summary>It was wrapped: the box shakes, its lid flies off, and out leaps what was in it.</summary>
    public static void Unwrap(Scene scene, RewardInfo present, Vector2 from)
    {
        var gift = scene.Root.Add(scene.App.Screens.Part("rewards", "wrapped"));
        (gift.Anchor, gift.Pivot, gift.At) = (Vector2.Zero, new(.5f), from);
        var (box, content, picture) = (gift.Find("box"), gift.Find("content"), gift.Find<Widget>("picture"));
        var rest = content.At;
        gift.Find("rays").Attach(new Turning());
        picture.Look = present.icon;
        gift.Find<Widget>("amount").Text = "+" + Numbers.Of(present.count);
        content.Alpha = 0;
        scene.App.Tweens.Enter(gift, Leaping / 2);
        Lid.Shake(box, () =>
        {
            GUISoundManager.Instance?.PlayReceivingRewardSound();
            Lid.Fly(box, gift.Find<Widget>("lid"), static () => { });
            scene.App.Tweens.Run(content, Leaping, t =>
                (content.At, content.Scale, content.Alpha) = (Vector2.Lerp(box.At, rest, t), .3f + .7f * t, Math.Min(1, 3 * t)), Ease.OutBack);
            scene.App.Tweens.Run(gift, Leaping, t => gift.Alpha = 1 - t, wait: Leaping + Seen, then: gift.Destroy);
        });
        Send(scene, present, from + rest + picture.At, Lid.Shaking + Leaping + Seen);
    }
}
