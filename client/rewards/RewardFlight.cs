using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// Lets a reward fly to the widget that shows its total, such as coins to the balance. The balance only grows when the
/// coins arrive. If the screen has no such widget, nothing flies.
/// </summary>
static class RewardFlight
{
    const int Pieces = 8;
    const float Size = 64, Spread = 90, FlightTime = .7f, PieceInterval = .05f;

    /// <summary>Seconds in which a reward leaps out of its box.</summary>
    const float LeapTime = .35f;

    /// <summary>Seconds for which the player sees the amount before the reward flies away.</summary>
    const float ViewTime = .6f;

    /// <summary>The ID of the widget to which a reward flies, by the type of the reward.</summary>
    static readonly IReadOnlyDictionary<string, string> places =
        new Dictionary<string, string> { ["goldCoins"] = "coinTxt", ["voucher"] = "voucherTxt", ["cash"] = "cashTxt",
            ["experience"] = "PlayerLvlText" };

    /// <summary>Maximum number of seconds for which a balance waits while the player looks at a reward.</summary>
    const float MaxHoldTime = 30;

    static Node? PlaceOf(Scene scene, RewardInfo reward) =>
        places.TryGetValue(reward.type, out var id)
            ? scene.Root.FindAll<Node>(id).FindLast(static node => node.IsShown) : null;

    /// <summary>
    /// Makes the balance show its old value while the player looks at the reward. Call <see cref="Send"/> afterwards.
    /// </summary>
    public static void DelayBalance(Scene scene, RewardInfo reward)
    {
        if (PlaceOf(scene, reward) is { } place) BalanceBar.DelayCounting(place, MaxHoldTime);
    }

    /// <param name="from">start position in canvas units, like <see cref="Node.Bounds"/></param>
    /// <param name="wait">delay in seconds</param>
    public static void Send(Scene scene, RewardInfo reward, Vector2 from, float wait = 0)
    {
        if (PlaceOf(scene, reward) is not { } place) return;
        BalanceBar.DelayCounting(place, wait + FlightTime);
        var random = new Random();
        for (int i = 0; i < Pieces; i++)
        {
            var piece = scene.Root.Add(new Widget { Look = reward.icon, Size = new(Size), Anchor = Vector2.Zero,
                Position = from, Alpha = 0 });
            var spreadPosition = from + new Vector2(random.NextSingle() - .5f, random.NextSingle() - .5f) * 2 * Spread;
            scene.App.Tweens.Run(piece, FlightTime, t =>
            {
                (piece.Alpha, piece.Scale) = (Math.Min(1, t * 8), 1 - .4f * t);
                // The pieces first spread out, and then all fly to the balance.
                piece.Position =
                    Vector2.Lerp(Vector2.Lerp(from, spreadPosition, Math.Min(1, t * 3)), place.Bounds.Middle, t * t);
            }, Ease.InOut, delay: wait + i * PieceInterval, onEnd: piece.Destroy);
        }
    }

    /// <summary>
    /// Unwraps a reward: the box shakes, the lid flies off, and the reward leaps out and flies to its place.
    /// </summary>
    public static void Unwrap(Scene scene, RewardInfo reward, Vector2 from)
    {
        var gift = scene.Root.Add(scene.App.Screens.Part("rewards", "wrapped"));
        gift.Anchor = Vector2.Zero;
        gift.Pivot = new(.5f);
        gift.Position = from;
        gift.Attach(new Celebration());
        var box = gift.Find("box");
        var content = gift.Find("content");
        var picture = gift.Find<Widget>("picture");
        var contentPosition = content.Position;
        gift.Find("rays").Attach(new SlowRotation());
        picture.Look = reward.icon;
        gift.Find<Widget>("amount").Text = "+" + Numbers.Format(reward.count);
        content.Alpha = 0;
        scene.App.Tweens.Appear(gift, LeapTime / 2);
        ChestOpening.Shake(box, () =>
        {
            GUISoundManager.Instance?.PlayReceivingRewardSound();
            ChestOpening.Fly(box, gift.Find<Widget>("lid"), static () => { });
            scene.App.Tweens.Run(content, LeapTime, t =>
            {
                content.Position = Vector2.Lerp(box.Position, contentPosition, t);
                content.Scale = .3f + .7f * t;
                content.Alpha = Math.Min(1, 3 * t);
            }, Ease.OutBack);
            scene.App.Tweens.Run(gift, LeapTime, t => gift.Alpha = 1 - t, delay: LeapTime + ViewTime,
                onEnd: gift.Destroy);
        });
        Send(scene, reward, from + contentPosition + picture.Position, ChestOpening.ShakeTime + LeapTime + ViewTime);
    }
}
