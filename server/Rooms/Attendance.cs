using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>Which room clients this machine still hears of.</summary>
sealed class Attendance(TimeProvider clock)
{
    /// <summary>A client asks every five seconds. One whose connection has broken comes back at once, or not.</summary>
    const long LongestSilence = 15_000, LongestBreak = 3000;

    readonly ConcurrentDictionary<(Guid, int), long> heard = [];
    readonly ConcurrentDictionary<string, (long When, long Until)> lost = [];

    long Now => (long)clock.GetElapsedTime(0).TotalMilliseconds;

    public void Hear(RoomGuest guest) => heard[(guest.Program, guest.Run)] = Now;

    public void Lose(string user) => lost[user] = (Now, Now + LongestBreak);

    /// <summary>Another machine has heard of him until now, and can't any more. He has yet to notice, and to find this one.</summary>
    public void Expect(Member member)
    {
        heard[(member.Program, member.Run)] = Now;
        lost[member.User] = (Now + 1, Now + LongestSilence);
    }

    public bool IsLost(Member member) => lost.TryGetValue(member.User, out var broken) && broken.When >= Of(member);

    public bool IsGone(Member member) => Now - Of(member) > LongestSilence || (IsLost(member) && Now > lost[member.User].Until);

    long Of(Member member) => heard.GetValueOrDefault((member.Program, member.Run));

    public void Forget()
    {
        foreach (var (client, when) in heard)
            if (Now - when > 2 * LongestSilence) heard.TryRemove(client, out _);
        foreach (var (user, broken) in lost)
            if (Now - broken.When > 2 * LongestSilence) lost.TryRemove(user, out _);
    }
}
