namespace Velmora.Engine;

/// <summary>Everything that determines a match, except for its players' input.</summary>
public sealed record MatchSetup(GameRules Rules, Assets Assets, object Config, int PlayerCount, int Seed,
    int TickRate = 60)
{
    readonly Layout layout = new(Rules);

    /// <summary>Creates an empty frame, into which another frame of this match can be copied.</summary>
    public Frame NewFrame(params int[] localSlots) => new(Rules, layout, Assets, Config) { LocalSlots = localSlots };

    /// <summary>Creates the frame before the first tick.</summary>
    public Frame FirstFrame(params int[] localSlots)
    {
        var frame = NewFrame(localSlots);
        frame.Start(Seed, PlayerCount, TickRate);
        return frame;
    }
}
