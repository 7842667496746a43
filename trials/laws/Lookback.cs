using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Holds matches of other programs against the laws: those that went over a server, and those of a month.</summary>
static class Lookback
{
    /// <summary>Plays a match once more from its recording.</summary>
    public static List<string> Breaches(Session played)
    {
        var (log, input) = (played.Recording, new TickInput());
        using var kept = new KeptMatch(played.Setup);
        return Run(kept, frame =>
        {
            if (frame.Tick >= log.Count) return null;
            log.Read(log[frame.Tick], input);
            return input;
        });
    }

    /// <param name="next">what comes for the next tick; null: that was all</param>
    public static List<string> Run(KeptMatch kept, Func<Frame, TickInput?> next)
    {
        Game.Begin();       // errors count for the match in which they happen
        var (frame, witness, breaches) = (kept.Verified, new Witness(kept), new List<string>());
        while (frame.Global.Status != GamePlayStatus.Finished && next(frame) is { } input)
        {
            witness.Run(input);
            if (frame.Global.Status == GamePlayStatus.Finished) break;         // the end takes everything away at once
            string time = Goal.Clock(frame.Global.GameTime.ToDouble());
            foreach (var (law, cat, what) in witness.Breaches(LawsCommand.All)) breaches.Add($"{law.Name}: {cat.Name} at {time}, {what}");
        }
        witness.Leave();
        return breaches;
    }
}
