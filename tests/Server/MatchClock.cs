using System.Diagnostics;

namespace Velmora.Server.Tests;

/// <summary>
/// The time of matches that run faster than real time. It only passes while their players are active. Otherwise a
/// player who is delayed for a second by a busy machine would miss ten or twenty seconds of the match.
/// </summary>
/// <param name="speed">Match seconds per second.</param>
sealed class MatchClock(double speed) : TimeProvider
{
    /// <summary>
    /// The clock's ticks in a match second. No more than this passes at once, or after a player's last activity.
    /// </summary>
    readonly long maxStep = (long)(Stopwatch.Frequency / speed);

    readonly Lock stateLock = new();
    long lastReading, elapsed, activeUntil;
    int players, enteringPlayers;

    public override long GetTimestamp()
    {
        lock (stateLock)
        {
            long now = base.GetTimestamp();
            long end = now;
            if (enteringPlayers > 0) end = 0;
            else if (players > 0) end = Math.Min(now, activeUntil);
            elapsed += Math.Clamp(end - lastReading, 0, maxStep);
            lastReading = now;
            return elapsed;
        }
    }

    /// <summary>Stops the time while a player enters the match, so that they miss nothing.</summary>
    public async Task<T> PauseWhileEntering<T>(Func<Task<T>> enterMatch)
    {
        Change(() => enteringPlayers++);
        try { return await enterMatch(); }
        finally
        {
            Change(() =>
            {
                enteringPlayers--;
                players++;
            });
        }
    }

    public void AddPlayer() => Change(() => players++);

    /// <summary>Lets the time pass for another second of the match.</summary>
    public void KeepRunning() => Change(() => activeUntil = lastReading + maxStep);

    /// <summary>Removes a player. If there are no players, the time passes normally.</summary>
    public void RemovePlayer() => Change(() => players--);

    /// <summary>
    /// Lets the time pass until the players' task has ended, but only while this thread isn't delayed. The players run
    /// on the same thread.
    /// </summary>
    public async Task<T> RunDuring<T>(Task<T> playersTask)
    {
        AddPlayer();
        for (; !playersTask.IsCompleted; await Task.Delay(4)) KeepRunning(); // real time: this drives the match's clock
        RemovePlayer();
        return await playersTask;
    }

    void Change(Action change)
    {
        lock (stateLock)
        {
            GetTimestamp();
            change();
        }
    }
}
