namespace Velmora.Engine;

/// <summary>Everything that a match follows from, apart from what its players do.</summary>
public sealed record MatchSetup(GameRules Rules, Assets Assets, object Config, int Players, int Seed, int TickRate = 60)
{
    readonly Layout layout = new(Rules);

    /// <summary>An empty frame of this match, to copy into.</summary>
    public Frame NewFrame(params int[] localSlots) => new(Rules, layout, Assets, Config) { LocalSlots = localSlots };

    /// <summary>The match as it is before its first tick.</summary>
    public Frame FirstFrame(params int[] localSlots)
    {
        var frame = NewFrame(localSlots);
        frame.Start(Seed, Players, TickRate);
        return frame;
    }
}
