using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Checks the laws in matches that other commands have played, on a server or in a simulated month.</summary>
static class RecordingCheck
{
    /// <summary>Replays a recorded match, and returns the broken laws.</summary>
    public static List<string> FindViolations(Session session)
    {
        var log = session.Recording;
        var input = new TickInput();
        using var match = new RewindableMatch(session.Setup);
        return Run(match, frame =>
        {
            if (frame.Tick >= log.Count) return null;
            log.Read(log[frame.Tick], input);
            return input;
        });
    }

    /// <param name="getNextInput">returns the input of the next tick, or null at the end</param>
    public static List<string> Run(RewindableMatch match, Func<Frame, TickInput?> getNextInput)
    {
        GameInstance.StartNew();   // counts errors separately for each match
        var frame = match.Verified;
        var observer = new MatchObserver(match);
        var violations = new List<string>();
        while (frame.Global.Status != GamePlayStatus.Finished && getNextInput(frame) is { } input)
        {
            observer.Run(input);
            if (frame.Global.Status == GamePlayStatus.Finished) break;  // the end of a match removes everything at once
            string time = Goal.FormatTime(frame.Global.GameTime.ToDouble());
            foreach (var (law, tracked, description) in observer.FindViolations(LawsCommand.All))
                violations.Add($"{law.Name}: {tracked.Name} at {time}, {description}");
        }
        observer.Unsubscribe();
        return violations;
    }
}
