namespace Velmora.Server;

/// <summary>A rate limit for an account, and for all clients at an IP address together.</summary>
/// <param name="What">The name in the table in README.md.</param>
/// <param name="PerAccount">Null: no limit for accounts.</param>
/// <param name="PerAddress">Null: no limit for IP addresses.</param>
/// <param name="GuaranteedShare">
/// The part of the account's limit that its neighbours can't use up. It is enough to play. New accounts share what their IP address may use.
/// </param>
sealed record RateQuota(string What, Rate? PerAccount, Rate? PerAddress = null, double GuaranteedShare = .1);

/// <summary>A limit on what a client may have at the same time; 0: no limit.</summary>
/// <param name="What">The name in the table in README.md.</param>
/// <param name="All">The limit for everybody on one server.</param>
sealed record CapacityQuota(string What, long PerAccount, long PerAddress = 0, long All = 0);

/// <summary>
/// What accounts and IP addresses have used up of their rate limits on this server. A small part of an account's limit is guaranteed: within that it
/// never waits for its neighbours. Accounts that have played a match don't count for their IP address either. Otherwise many new accounts with few
/// requests each would get any limit of an IP address out of the way.
/// </summary>
/// <param name="speed">See <see cref="ServerOptions.RateLimitFactor"/>.</param>
sealed class QuotaTracker(TimeProvider clock, double speed = 1)
{
    /// <param name="Guaranteed">The guaranteed share of each account.</param>
    /// <param name="NewPlayers">What the new accounts at an IP address may use of their guaranteed shares, all together.</param>
    sealed record LimitSet(RateLimit? Account, RateLimit? Guaranteed, RateLimit? Address, RateLimit? NewPlayers);

    readonly Dictionary<RateQuota, LimitSet> limits = [];

    /// <summary>The accounts whose guaranteed shares count for their IP address.</summary>
    public NewPlayers NewPlayers { get; init; } = new();

    LimitSet GetLimits(RateQuota what)
    {
        lock (limits)
            return limits.TryGetValue(what, out var known) ? known
                : limits[what] = new(Open(what.PerAccount), Open(what.PerAccount, what.GuaranteedShare), Open(what.PerAddress), Open(what.PerAddress));

        RateLimit? Open(Rate? rate, double part = 1) => rate is { } known
            ? new(known with { PerSecond = known.PerSecond * speed * part, Burst = Math.Max((int)(known.Burst * part), 1) }, clock) : null;
    }

    /// <summary>
    /// Returns how much a new account's use of its guaranteed share counts for: the more of them an IP address has, the less each may use. 0: the
    /// account has played.
    /// </summary>
    double GetCrowding(RateQuota what, string account) => NewPlayers.CountAtAddressOf(account) is > 0 and var count
        ? Math.Max(1, count * what.GuaranteedShare * what.PerAccount!.Value.PerSecond / what.PerAddress!.Value.PerSecond) : 0;

    /// <summary>Returns how long the caller must wait, because the account or its neighbours came too often before.</summary>
    /// <param name="account">Null before sign-in.</param>
    /// <param name="weight">How many requests this one counts for.</param>
    /// <exception cref="CloudException">The caller would have to wait too long. The request doesn't count.</exception>
    public TimeSpan Reserve(RateQuota what, string? account, string ipAddress, double weight = 1)
    {
        var limits = GetLimits(what);
        var own = account == null || limits.Account == null ? TimeSpan.Zero : limits.Account.Reserve(account, weight);
        if (limits.Address == null || account != null && limits.Guaranteed != null && TryUseShare(what, limits, account, ipAddress, weight)) return own;
        try
        {
            var all = limits.Address.Reserve(ipAddress, weight);
            return own > all ? own : all;
        }
        catch (CloudException)
        {
            if (account != null) limits.Account?.AddUsage(account, -weight);
            throw;
        }
    }

    bool TryUseShare(RateQuota what, LimitSet limits, string account, string ipAddress, double weight)
    {
        double crowding = GetCrowding(what, account);
        if (!limits.Guaranteed!.TryAcquire(account, weight * Math.Max(1, crowding))) return false;
        if (crowding == 0) return true;
        if (!limits.NewPlayers!.TryAcquire(ipAddress, weight)) return false;
        limits.Address!.AddUsage(ipAddress, weight);
        return true;
    }

    /// <summary>Returns whether a client may come from this IP address now.</summary>
    public bool TryAcquire(RateQuota what, string ipAddress) => GetLimits(what).Address!.TryAcquire(ipAddress);

    /// <summary>Returns whether something of the account's guaranteed share is left, because it has requested little lately.</summary>
    public bool IsWithinGuaranteedShare(RateQuota what, string? account) =>
        account != null && GetLimits(what).Guaranteed?.GetDelay(account) == TimeSpan.Zero;

    /// <summary>Returns how long it takes until the limit has made up for what the account and its neighbours have used.</summary>
    public TimeSpan GetDelay(RateQuota what, string? account, string ipAddress)
    {
        var (own, limits) = (GetAccountDelay(what, account), GetLimits(what));
        if (limits.Address == null) return own;
        var all = (IsWithinGuaranteedShare(what, account) ? GetCrowding(what, account!) > 0 ? limits.NewPlayers : null : limits.Address)?.GetDelay(ipAddress)
            ?? TimeSpan.Zero;
        return own > all ? own : all;
    }

    /// <summary>Returns the same without the neighbours.</summary>
    public TimeSpan GetAccountDelay(RateQuota what, string? account) =>
        account == null ? TimeSpan.Zero : GetLimits(what).Account?.GetDelay(account) ?? TimeSpan.Zero;

    /// <summary>Corrects what a request counts for. The next one has to wait longer, or less.</summary>
    public void AddUsage(RateQuota what, string? account, string ipAddress, double weight)
    {
        var limits = GetLimits(what);
        double crowding = account != null && limits is { Guaranteed: not null, Address: not null } ? GetCrowding(what, account) : 0;
        if (account != null)
        {
            limits.Account?.AddUsage(account, weight);
            limits.Guaranteed?.AddUsage(account, weight * Math.Max(1, crowding));
        }
        bool isGuaranteed = IsWithinGuaranteedShare(what, account);
        if (isGuaranteed && crowding > 0) limits.NewPlayers!.AddUsage(ipAddress, weight);
        if (!isGuaranteed || crowding > 0) limits.Address?.AddUsage(ipAddress, weight);
    }
}
