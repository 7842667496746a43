using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

static class PlaceLaws
{
    const int AWhile = MatchPlan.TickRate / 2, Ahead = 3;

    /// <summary>Who has just struck stands for a moment: 0.4 s feel like a stick that doesn't work.</summary>
    const int SetsOut = 25;

    public static readonly Law[] All =
    [
        // Ways keep half a unit away from everything, and whoever dashes may touch a tower.
        new("nobody gets where no way leads", static cat => cat.For(cat.FreeFor > 0 && FromWay(cat.Frame, cat.At) > 1) == AWhile ? $"he is at {cat.At}" : null),

        new("who steers and is free gets on", static cat =>
        {
            var way = Input.ConvertDirectionGet(cat.Input.Direction);
            bool isSame = cat.FreeFor > 0 && cat.Input.Direction != 0 && cat.Input.Direction == cat.WasInput.Direction;
            return cat.For(isSame && FpVec2.Distance(cat.WasAt, cat.At) < (Fp)0.001 && IsFree(cat.Frame, cat.At, way)) == AWhile ? $"he stands at {cat.At} and steers {way}" : null;
        }),

        new("a free hero does what his player steers", static cat =>
            cat.For(cat.FreeFor > 0 && cat.Asked.Direction != 0 && cat.Input.Direction == 0) == SetsOut ? "he doesn't set out" : null),
    ];

    /// <summary>How far a place is from where one can walk.</summary>
    static Fp FromWay(Frame frame, FpVec2 place) => FpVec2.Distance(frame.Navigation.Nearest(place), place);

    static bool IsFree(Frame frame, FpVec2 from, FpVec2 way)
    {
        for (int step = 0; step <= Ahead; step++)
            if (FromWay(frame, from + way * step) > 0) return false;
        return true;
    }
}
