namespace Velmora.Client.Core;

/// <summary>
/// Reloads the player's data when a new day, week or season begins. Also reloads them when the connection has been
/// restored, because the server may have new prices. During a match, the reload waits until the match is over. Screens
/// update when <see cref="RefreshCount"/> changes.
/// </summary>
public sealed class DataRefresher
{
    /// <summary>Seconds between two checks, and between a reload and the next check.</summary>
    const float CheckInterval = 1, ReloadPause = 10;

    static readonly PerGame<DataRefresher> instance = new(static () => new());
    public static DataRefresher Instance => instance.Value;

    Connection? connection;
    string loadedDays = "";
    int reconnectCount, loadedReconnectCount;
    bool isLoading;
    float secondsToCheck;

    /// <summary>Increases with each reload.</summary>
    public int RefreshCount { get; private set; }

    /// <summary>Daily content changes at midnight in Beijing; weeks, seasons and sign-ins follow UTC.</summary>
    static string CurrentDays =>
        Beijing.FormatDay(DateTimeUtil.GetBeiJingTime()) + " " + Beijing.FormatDay(DateTimeUtil.GetWorldTime());

    /// <summary>Call this before requesting the player's data.</summary>
    /// <returns>the number of reconnections so far, for <see cref="CompleteReload"/></returns>
    internal int BeginReload()
    {
        if (connection != Cloud.Connection)
        {
            connection = Cloud.Connection;
            connection.Reconnected += () => Interlocked.Increment(ref reconnectCount);
        }
        return Volatile.Read(ref reconnectCount);
    }

    /// <summary>Call this when the player's data have arrived.</summary>
    /// <param name="countAtRequest">the result of <see cref="BeginReload"/></param>
    internal void CompleteReload(int countAtRequest)
    {
        loadedDays = CurrentDays;
        loadedReconnectCount = countAtRequest;
        RefreshCount++;
    }

    public void Step(float time)
    {
        TapDataStorage.Instance.ApplyReceivedRows();
        secondsToCheck -= time;
        if (secondsToCheck > 0) return;
        secondsToCheck = CheckInterval;
        // Before the first sign-in, there is nothing to reload.
        if (loadedDays == "") return;
        if (isLoading || RunningMatches.Current != null || connection!.SignedIn == null) return;
        if (Volatile.Read(ref reconnectCount) == loadedReconnectCount && loadedDays == CurrentDays) return;
        _ = Cloud.RunAndLogErrors(LoadPlayer);
    }

    async Task LoadPlayer()
    {
        isLoading = true;
        try { await TapDataStorage.Instance.LoadAll(); }
        finally
        {
            isLoading = false;
            secondsToCheck = ReloadPause;
        }
    }
}
