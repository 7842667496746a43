namespace Velmora.Server;

/// <summary>A rate limit for an account, and for all clients at an IP address together.</summary>
/// <param name="What">The name in the table in README.md.</param>
/// <param name="PerAccount">Null: no limit for accounts.</param>
/// <param name="PerAddress">Null: no limit for IP addresses.</param>
/// <param name="GuaranteedShare">
/// The part of the account's limit that its neighbours can't use up. It is enough to play, and a crowd of invented players gains little by it.
/// </param>
sealed record RateQuota(string What, Rate? PerAccount, Rate? PerAddress = null, double GuaranteedShare = .1);

/// <summary>A limit on what a client may have at the same time; 0: no limit.</summary>
/// <param name="What">The name in the table in README.md.</param>
/// <param name="All">The limit for everybody on one server.</param>
sealed record CapacityQuota(string What, long PerAccount, long PerAddress = 0, long All = 0);

/// <summary>
/// What accounts and IP addresses have used up of their rate limits on this server. A small part of an account's limit is its own: within that
/// it never waits for its neighbours, and they don't wait for it.
/// </summary>
/// <param name="speed">See <see cref="ServerOptions.RateLimitFactor"/>.</param>
sealed class QuotaTracker(TimeProvider clock, double speed = 1)
{
    sealed record LimitSet(RateLimit? Account, RateLimit? Own, RateLimit? House)
    {
        /// <summary>Whether the account is within its own part, so that the limit of its IP address doesn't matter.</summary>
        public bool IsModest(string? account) => House == null || account != null && Own?.GetDelay(account) == TimeSpan.Zero;
    }

    readonly Dictionary<RateQuota, LimitSet> limits = [];

    LimitSet GetLimits(RateQuota what)
    {
        lock (limits)
            return limits.TryGetValue(what, out var page) ? page
                : limits[what] = new(Open(what.PerAccount), Open(what.PerAccount, what.GuaranteedShare), Open(what.PerAddress));

        RateLimit? Open(Rate? rate, double part = 1) => rate is { } known
            ? new(known with { PerSecond = known.PerSecond * speed * part, Burst = Math.Max((int)(known.Burst * part), 1) }, clock) : null;
    }

    /// <summary>Returns how long the caller must wait, because the account or its neighbours came too often before.</summary>
    /// <param name="account">Null before sign-in.</param>
    /// <param name="weight">How many requests this one counts for.</param>
    /// <exception cref="CloudException">The caller would have to wait too long. The request doesn't count.</exception>
    public TimeSpan Reserve(RateQuota what, string? account, string ipAddress, double weight = 1)
    {
        var page = GetLimits(what);
        var own = account == null || page.Account == null ? TimeSpan.Zero : page.Account.Reserve(account, weight);
        if (page.House == null || account != null && page.Own?.TryAcquire(account, weight) == true) return own;
        try
        {
            var all = page.House.Reserve(ipAddress, weight);
            return own > all ? own : all;
        }
        catch (CloudException)
        {
            if (account != null) page.Account?.AddUsage(account, -weight);
            throw;
        }
    }

    /// <summary>Returns whether a client may come from this IP address now.</summary>
    public bool TryAcquire(RateQuota what, string ipAddress) => GetLimits(what).House!.TryAcquire(ipAddress);

    /// <summary>Returns whether something of the account's own part is left, because it has requested little lately.</summary>
    public bool IsWithinGuaranteedShare(RateQuota what, string? account) => account != null && GetLimits(what).Own?.TryAcquire(account, weight: 0) == true;

    /// <summary>Returns how long it takes until the limit has made up for what the account and its neighbours have used.</summary>
    public TimeSpan GetDelay(RateQuota what, string? account, string ipAddress)
    {
        var (own, page) = (GetAccountDelay(what, account), GetLimits(what));
        if (page.IsModest(account)) return own;
        var all = page.House!.GetDelay(ipAddress);
        return own > all ? own : all;
    }

    /// <summary>Returns the same without the neighbours.</summary>
    public TimeSpan GetAccountDelay(RateQuota what, string? account) =>
        account == null ? TimeSpan.Zero : GetLimits(what).Account?.GetDelay(account) ?? TimeSpan.Zero;

    /// <summary>Corrects what a request counts for. The next one has to wait longer, or less.</summary>
    public void AddUsage(RateQuota what, string? account, string ipAddress, double weight)
    {
        var page = GetLimits(what);
        if (account != null)
        {
            page.Account?.AddUsage(account, weight);
            page.Own?.AddUsage(account, weight);
        }
        if (!page.IsModest(account)) page.House!.AddUsage(ipAddress, weight);
    }
}
