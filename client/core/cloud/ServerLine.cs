using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Core;

/// <summary>
/// Knows within three seconds whether there is a line to the server, wherever the player is: the server says each second that it is
/// there, and is asked when it doesn't. A match has a line of its own, which counts as well.
/// </summary>
public sealed class ServerLine
{
    /// <summary>Seconds.</summary>
    const float Quiet = 2.1f, Pause = 1, ToldAfter = .8f, LostAfter = 1.7f;

    App? watched;
    Task<bool>? question;
    float waited, asked, lost;

    /// <summary>He should know it, and nothing that needs a line looks well.</summary>
    public bool IsAway => waited > ToldAfter || IsMatchAway;

    /// <summary>Others come in before him, and he waits for his turn.</summary>
    public bool IsCrowded { get; set; }

    /// <summary>The match that he is in stands still: what it last said is out of date.</summary>
    public bool IsMatchAway => lost > LostAfter;

    /// <summary>From now on it is looked after.</summary>
    public void Watch(App app)
    {
        if (watched == app) return;
        watched?.Calls.Cancel(this);
        (watched = app).Calls.Every(this, 0, () => Step(app.FrameTime));
    }

    /// <summary>Once for each picture.</summary>
    void Step(float time)
    {
        lost = RunningMatches.Current is RelaySession { IsAway: true, Verified.Global.Status: not GamePlayStatus.Finished } ? lost + time : 0;
        if (Cloud.Road is not { } road) return;
        bool isQuiet = road.SinceHeard.TotalSeconds > Quiet || road.Silence.TotalSeconds > Quiet;
        if (road.SignedIn == null || !isQuiet || question is { IsCompleted: true, Result: true })
            (question, waited, asked) = (null, 0, 0);
        else if (question == null || question.IsCompleted && waited > asked + Pause) (question, asked) = (Ask(road), waited);
        else waited += time;
    }

    /// <summary>Something small that every server knows by heart.</summary>
    static async Task<bool> Ask(Connection road)
    {
        try { return await road.Ask(new AskRegions()).ConfigureAwait(false) != null; }
        catch (Exception fault) when (fault is CloudException or OperationCanceledException) { return false; }
    }
}
