using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// Lets a reward fly to the widget that shows its total, such as coins to the balance. The balance only grows when the
/// coins arrive. If the screen has no such widget, nothing flies.
/// </summary>
static class RewardFlight
{
    const int PieceCount = 8;
    const float PieceSize = 64, Spread = 90, FlightTime = .7f, PieceInterval = .05f;

    /// <summary>Seconds in which a reward leaps out of its box.</summary>
    const float LeapTime = .35f;

    /// <summary>Seconds for which the player sees the amount before the reward flies away.</summary>
    const float ViewTime = .6f;

    /// <summary>The ID of the widget to which a reward flies, by the type of the reward.</summary>
    static readonly IReadOnlyDictionary<string, string> targetIds =
        new Dictionary<string, string> { ["goldCoins"] = "coinTxt", ["voucher"] = "voucherTxt", ["cash"] = "cashTxt",
            ["experience"] = "PlayerLvlText" };

    /// <summary>Maximum number of seconds for which a balance waits while the player looks at a reward.</summary>
    const float MaxHoldTime = 30;

    static Node? FindTarget(Scene scene, RewardInfo reward) =>
        targetIds.TryGetValue(reward.type, out var id)
            ? scene.Root.FindAll<Node>(id).FindLast(static node => node.IsShown) : null;

    /// <summary>
    /// Makes the balance show its old value while the player looks at the reward. Call <see cref="LetFly"/> afterwards.
    /// </summary>
    public static void DelayBalance(Scene scene, RewardInfo reward)
    {
        if (FindTarget(scene, reward) is { } target) BalanceBar.DelayCounting(target, MaxHoldTime);
    }

    /// <param name="start">start position in canvas units, like <see cref="Node.Bounds"/></param>
    /// <param name="delay">delay in seconds</param>
    public static void LetFly(Scene scene, RewardInfo reward, Vector2 start, float delay = 0)
    {
        if (FindTarget(scene, reward) is not { } target) return;
        BalanceBar.DelayCounting(target, delay + FlightTime);
        var random = new Random();
        for (int i = 0; i < PieceCount; i++)
        {
            var piece = scene.Root.Add(new Widget { Look = reward.icon, Size = new(PieceSize), Anchor = Vector2.Zero,
                Position = start, Alpha = 0 });
            var spreadPosition = start + new Vector2(random.NextSingle() - .5f, random.NextSingle() - .5f) * 2 * Spread;
            scene.App.Tweens.Run(piece, FlightTime, t =>
            {
                piece.Alpha = Math.Min(1, t * 8);
                piece.Scale = 1 - .4f * t;
                // The pieces first spread out, and then all fly to the balance.
                piece.Position =
                    Vector2.Lerp(Vector2.Lerp(start, spreadPosition, Math.Min(1, t * 3)), target.Bounds.Middle, t * t);
            }, Ease.InOut, delay: delay + i * PieceInterval, onEnd: piece.Destroy);
        }
    }

    /// <summary>
    /// Unwraps a reward: the box shakes, the lid flies off, and the reward leaps out and flies to its place.
    /// </summary>
    public static void Unwrap(Scene scene, RewardInfo reward, Vector2 start)
    {
        var gift = scene.Root.Add(scene.App.Screens.BuildPart("rewards", "wrapped"));
        gift.Anchor = Vector2.Zero;
        gift.Pivot = new(.5f);
        gift.Position = start;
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
            ChestOpening.FlyOpen(box, gift.Find<Widget>("lid"), static () => { });
            scene.App.Tweens.Run(content, LeapTime, t =>
            {
                content.Position = Vector2.Lerp(box.Position, contentPosition, t);
                content.Scale = .3f + .7f * t;
                content.Alpha = Math.Min(1, 3 * t);
            }, Ease.OutBack);
            scene.App.Tweens.Run(gift, LeapTime, t => gift.Alpha = 1 - t, delay: LeapTime + ViewTime,
                onEnd: gift.Destroy);
        });
        LetFly(scene, reward, start + contentPosition + picture.Position, ChestOpening.ShakeTime + LeapTime + ViewTime);
    }
}
