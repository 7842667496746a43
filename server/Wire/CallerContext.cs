namespace Velmora.Server;

/// <summary>
/// The client whose request the server is handling. The use of the database counts towards this client's quota. Async
/// calls keep the context.
/// </summary>
sealed class CallerContext(QuotaTracker quotas, string? account, string ipAddress)
{
    /// <summary>
    /// Maximum time that is counted for one change. Longer changes were waiting for other changes, or for a database
    /// that hangs.
    /// </summary>
    static readonly TimeSpan maxCountedTime = TimeSpan.FromMilliseconds(100);

    static readonly AsyncLocal<CallerContext?> current = new();

    /// <summary>The current caller; null means the server itself.</summary>
    public static CallerContext? Current => current.Value;

    /// <summary>The key of the caller in queues: the account ID, or before sign-in the connection's ID.</summary>
    public string QuotaKey { get; init; } = account ?? ipAddress;

    /// <summary>Returns whether the account or its IP address is over the quota.</summary>
    public bool IsOverQuota(RateQuota quota) => quotas.GetDelay(quota, account, ipAddress) > TimeSpan.Zero;

    /// <summary>Returns whether the account itself is over the quota.</summary>
    public bool IsAccountOverQuota(RateQuota quota) => quotas.GetAccountDelay(quota, account) > TimeSpan.Zero;

    /// <summary>Makes this the caller for everything that the current method does from now on.</summary>
    public void MakeCurrent() => current.Value = this;

    /// <summary>
    /// Characters that were stored or sent to other players because of this request. They count towards the caller's
    /// quota.
    /// </summary>
    public int CharactersMoved;

    public static void AddMovedCharacters(int characters)
    {
        if (Current is { } caller) Interlocked.Add(ref caller.CharactersMoved, characters);
    }

    /// <summary>Makes the server itself the caller from now on.</summary>
    public static void ClearCurrent() => current.Value = null;

    public void Charge(RateQuota quota, TimeSpan time)
    {
        if (quota == Limits.WriteMilliseconds && time > maxCountedTime) time = maxCountedTime;
        quotas.AddUsage(quota, account, ipAddress, time.TotalMilliseconds);
    }
}
