namespace Velmora.Client.Core;

/// <summary>
/// Sees when something turns over while the game is open: a day, a week or a season ends, a match that he has left is judged, or the line
/// was away and the server has come back with other prices. Then the player comes in anew, and <see cref="Turns"/> tells all who show
/// something of it. Who is in a match comes in when he is home.
/// </summary>
public sealed class Almanac
{
    /// <summary>Seconds.</summary>
    const float Glance = 1, Rest = 10;

    static readonly PerGame<Almanac> own = new(static () => new());
    public static Almanac Instance => own.Value;

    Connection? road;
    string days = "";
    int happened, known;
    bool isAsking;
    float wait;

    /// <summary>Grows with each of them.</summary>
    public int Turns { get; private set; }

    /// <summary>Days are Beijing's; weeks, seasons and logins go by world time.</summary>
    static string Days => Beijing.Day(DateTimeUtil.GetBeiJingTime()) + " " + Beijing.Day(DateTimeUtil.GetWorldTime());

    /// <summary>He asks to come in. What happens from now on may be missing in the answer.</summary>
    /// <returns>for <see cref="Begin"/></returns>
    internal int Ask()
    {
        if (road != Cloud.Connection)
        {
            (road = Cloud.Connection).Resumed += () => Interlocked.Increment(ref happened);
            road.Hear<MatchNotice>(_ => Interlocked.Increment(ref happened));
        }
        return Volatile.Read(ref happened);
    }

    /// <summary>The player has come in: he knows all that was so when he asked.</summary>
    internal void Begin(int asked) => (days, known, Turns) = (Days, asked, Turns + 1);

    public void Step(float time)
    {
        if ((wait -= time) > 0) return;
        wait = Glance;
        if (days == "") return;                              // nobody has come in yet, and there may be no server at all
        if (isAsking || RunningMatches.Current != null || road!.SignedIn == null || Volatile.Read(ref happened) == known && days == Days) return;
        _ = Cloud.Alone(ComeIn);
    }

    async Task ComeIn()
    {
        isAsking = true;
        try { await TapDataStorage.Instance.ComeIn(); }
        finally { (isAsking, wait) = (false, Rest); }
    }
}
