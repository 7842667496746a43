using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>A present flies to where it belongs: coins to the purse, experience to the level. Where a screen shows no such place, nothing flies.</summary>
static class Flight
{
    const int Pieces = 8;
    const float Size = 64, Spread = 90, Lasts = .7f, Pause = .05f;

    static readonly IReadOnlyDictionary<string, string> places =
        new Dictionary<string, string> { ["goldCoins"] = "coinTxt", ["voucher"] = "voucherTxt", ["cash"] = "cashTxt", ["experience"] = "PlayerLvlText" };

    /// <param name="from">in canvas units, as <see cref="Node.Place"/> has it</param>
    public static void Send(Scene scene, RewardInfo present, Vector2 from)
    {
        if (!places.TryGetValue(present.type, out var id) || scene.Root.FindAll<Node>(id).FindLast(static node => node.IsShown) is not { } place) return;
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
            }, Ease.InOut, wait: i * Pause, then: piece.Destroy);
        }
    }
}
