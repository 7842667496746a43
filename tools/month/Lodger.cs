using System.Diagnostics;
using System.Text.Json;

namespace Velmora.Tools;

/// <summary>A player's program in <c>velmora month</c>, from outside: each tells the other in lines what is next.</summary>
sealed class Lodger(int number, Process program, MatchEnds ends)
{
    int round;
    bool hasInvited;

    /// <summary>Prints what players say on their way.</summary>
    public static bool IsAloud { get; set; }

    /// <summary>A day.</summary>
    public required int Matches { get; init; }

    /// <summary>The first day of a week without him.</summary>
    public required int LeavesOn { get; init; }

    /// <summary>With whom he goes into his first match of the day.</summary>
    public Lodger? Leads { get; set; }
    public Lodger? Follows { get; set; }

    /// <summary>His account's, as soon as he has one: nobody gets into a friend's room uncalled.</summary>
    readonly TaskCompletionSource<string> id = new(TaskCreationOptions.RunContinuationsAsynchronously);

    public event Action? HasLeft;

    public void Kill() => program.Kill();

    /// <param name="others">who is there today, too</param>
    public async Task Live(string day, Lodger[] others)
    {
        (round, hasInvited) = (0, false);
        Say($"{day} {(Leads != null ? $"{MonthPlayer.LeadsWord} {await Leads.id.Task}" : Follows != null ? MonthPlayer.FollowsWord : MonthPlayer.AloneWord)}");
        await Hear(MonthPlayer.DoneMark, others);
        if (!hasInvited) Invite("");            // nobody waits for him any more
    }

    public async Task<MonthReport> Close()
    {
        Say(MonthPlayer.EndWord);
        var report = JsonSerializer.Deserialize<MonthReport>(await Hear(MonthPlayer.ReportMark, []))!;
        await program.WaitForExitAsync();           // until then he writes into his folder
        return report;
    }

    void Say(string line) => program.StandardInput.WriteLine(line);

    async Task<string> Hear(string mark, Lodger[] others)
    {
        while (await program.StandardOutput.ReadLineAsync() is { } line)
            if (line.StartsWith(mark)) return line[mark.Length..];
            else if (line == MonthPlayer.HereMark) Gather(others);
            else if (line.StartsWith(PlayerWithoutWindow.IdMark)) id.TrySetResult(line[PlayerWithoutWindow.IdMark.Length..]);
            else if (line.StartsWith(MonthPlayer.MatchMark)) ends.PlayOut(line[MonthPlayer.MatchMark.Length..]);
            else
            {
                if (line.StartsWith(PlayerWithoutWindow.RoomMark) && !hasInvited) Invite(line[PlayerWithoutWindow.RoomMark.Length..]);
                if (IsAloud) Console.WriteLine($"{number,3}  {line}");
            }
        Console.Error.WriteLine($"player {number} has left for good");
        HasLeft?.Invoke();
        return "";
    }

    void Invite(string room)
    {
        hasInvited = true;
        Leads?.Say(room);
    }

    /// <summary>Once all are there who play another match today, they begin.</summary>
    void Gather(Lodger[] others)
    {
        lock (others)
        {
            round++;
            Lodger[] still = [.. others.Where(player => player.Matches >= round)];
            if (still.All(player => player.round >= round)) foreach (var player in still) player.Say("");
        }
    }
}
