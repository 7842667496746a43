using System.Diagnostics;
using System.Text.Json;

namespace Velmora.Tools;

/// <summary>
/// The process of a player in <c>velmora month</c>, as the main process sees it. The two processes exchange lines of
/// text about what the player does next.
/// </summary>
sealed class PlayerProcess(int number, Process program, MatchFinisher finisher)
{
    int matchNumber;
    bool hasInvited;

    /// <summary>Whether to print what the players do.</summary>
    public static bool PrintsLog { get; set; }

    /// <summary>Number of matches per day.</summary>
    public required int Matches { get; init; }

    /// <summary>The day on which the player leaves for a week.</summary>
    public required int FirstDayAway { get; init; }

    /// <summary>The friend whom this player leads into the first match of the day.</summary>
    public PlayerProcess? Follower { get; set; }

    /// <summary>The friend who leads this player into the first match of the day.</summary>
    public PlayerProcess? Leader { get; set; }

    /// <summary>
    /// The player's account ID, once it is known. The leader needs it to invite the player, who can't enter the
    /// leader's room without an invitation.
    /// </summary>
    readonly TaskCompletionSource<string> accountId = new(TaskCreationOptions.RunContinuationsAsynchronously);

    public event Action? EndedUnexpectedly;

    public void Kill() => program.Kill();

    /// <param name="activePlayers">all players who take part on this day</param>
    public async Task PlayDay(string day, PlayerProcess[] activePlayers)
    {
        matchNumber = 0;
        hasInvited = false;
        string role = MonthPlayer.AloneWord;
        if (Follower != null) role = $"{MonthPlayer.LeadsWord} {await Follower.accountId.Task}";
        else if (Leader != null) role = MonthPlayer.FollowsWord;
        SendLine($"{day} {role}");
        await WaitForLine(MonthPlayer.DoneMark, activePlayers);
        if (!hasInvited) Invite("");            // ends the friend's wait for an invitation
    }

    public async Task<MonthReport> Close()
    {
        SendLine(MonthPlayer.EndWord);
        var report = JsonSerializer.Deserialize<MonthReport>(await WaitForLine(MonthPlayer.ReportMark, []))!;
        await program.WaitForExitAsync();           // the process writes to its folder until it ends
        return report;
    }

    void SendLine(string line) => program.StandardInput.WriteLine(line);

    async Task<string> WaitForLine(string mark, PlayerProcess[] activePlayers)
    {
        while (await program.StandardOutput.ReadLineAsync() is { } line)
            if (line.StartsWith(mark)) return line[mark.Length..];
            else if (line == MonthPlayer.ReadyMark) StartNextMatch(activePlayers);
            else if (line.StartsWith(PlayerWithoutWindow.IdMark))
                accountId.TrySetResult(line[PlayerWithoutWindow.IdMark.Length..]);
            else if (line.StartsWith(MonthPlayer.MatchMark)) finisher.PlayOut(line[MonthPlayer.MatchMark.Length..]);
            else
            {
                if (line.StartsWith(PlayerWithoutWindow.RoomMark) && !hasInvited)
                    Invite(line[PlayerWithoutWindow.RoomMark.Length..]);
                if (PrintsLog) Console.WriteLine($"{number,3}  {line}");
            }
        Console.Error.WriteLine($"player {number}: the process has ended unexpectedly");
        EndedUnexpectedly?.Invoke();
        return "";
    }

    void Invite(string room)
    {
        hasInvited = true;
        Follower?.SendLine(room);
    }

    /// <summary>Starts the next match as soon as all players who have another match today are ready.</summary>
    void StartNextMatch(PlayerProcess[] activePlayers)
    {
        lock (activePlayers)
        {
            matchNumber++;
            PlayerProcess[] remaining = [.. activePlayers.Where(player => player.Matches >= matchNumber)];
            if (remaining.Any(player => player.matchNumber < matchNumber)) return;
            foreach (var player in remaining) player.SendLine("");
        }
    }
}
