namespace Velmora.Server;

/// <summary>A rate limit for an account, and for all clients at an IP address together.</summary>
/// <param name="Name">The name in the table in README.md.</param>
/// <param name="PerAccount">Null if there is no limit for accounts.</param>
/// <param name="PerAddress">Null if there is no limit for IP addresses.</param>
/// <param name="GuaranteedShare">
/// The part of the account's limit that others at the same IP address can't use up. It is enough to play. The more new
/// accounts an IP address has, the less each of them may use of this part.
/// </param>
sealed record RateQuota(string Name, Rate? PerAccount, Rate? PerAddress = null, double GuaranteedShare = .1);

/// <summary>A limit on what a client may have at the same time; 0 means no limit.</summary>
/// <param name="Name">The name in the table in README.md.</param>
/// <param name="PerServer">The limit for everybody on one server.</param>
sealed record CapacityQuota(string Name, long PerAccount, long PerAddress = 0, long PerServer = 0);

/// <summary>
/// Tracks how much of their rate limits accounts and IP addresses have used on this server. A small part of an
/// account's limit is guaranteed, whatever others at the same IP address do. If the account has played a match,
/// requests within this part don't count for the IP address. Requests of new accounts always count for it. Otherwise an
/// attacker could create many accounts to avoid the limits of their IP address.
/// </summary>
/// <param name="rateLimitFactor">See <see cref="ServerOptions.RateLimitFactor"/>.</param>
sealed class QuotaTracker(TimeProvider clock, double rateLimitFactor = 1)
{
    /// <param name="Guaranteed">The guaranteed share of each account.</param>
    /// <param name="NewPlayers">
    /// The part of their guaranteed shares that all new accounts at an IP address may use together.
    /// </param>
    sealed record LimitSet(RateLimit? Account, RateLimit? Guaranteed, RateLimit? Address, RateLimit? NewPlayers);

    readonly Dictionary<RateQuota, LimitSet> limits = [];

    /// <summary>The accounts whose guaranteed shares count for their IP address.</summary>
    public NewPlayers NewPlayers { get; init; } = new();

    LimitSet GetLimits(RateQuota quota)
    {
        lock (limits)
        {
            if (limits.TryGetValue(quota, out var existing)) return existing;
            var newLimits = new LimitSet(CreateLimit(quota.PerAccount),
                CreateLimit(quota.PerAccount, quota.GuaranteedShare),
                CreateLimit(quota.PerAddress), CreateLimit(quota.PerAddress));
            limits[quota] = newLimits;
            return newLimits;
        }

        RateLimit? CreateLimit(Rate? rate, double share = 1)
        {
            if (rate is not { } fullRate) return null;
            int burst = Math.Max((int)(fullRate.Burst * share), 1);
            double perSecond = fullRate.PerSecond * rateLimitFactor * share;
            return new(fullRate with { PerSecond = perSecond, Burst = burst }, clock);
        }
    }

    /// <summary>
    /// Returns how many times a new account's request counts within its guaranteed share. This grows with the number of
    /// new accounts at the IP address. Returns 0 if the account has played a match.
    /// </summary>
    double GetCrowding(RateQuota quota, string account)
    {
        int count = NewPlayers.CountAtAddressOf(account);
        if (count <= 0) return 0;
        return Math.Max(1,
            count * quota.GuaranteedShare * quota.PerAccount!.Value.PerSecond / quota.PerAddress!.Value.PerSecond);
    }

    /// <summary>
    /// Returns how long the caller must wait, because the account or its IP address have sent too many requests.
    /// </summary>
    /// <param name="account">Null before sign-in.</param>
    /// <param name="weight">How many requests this one counts for.</param>
    /// <exception cref="CloudException">The caller would have to wait too long. The request doesn't count.</exception>
    public TimeSpan Reserve(RateQuota quota, string? account, string ipAddress, double weight = 1)
    {
        var limits = GetLimits(quota);
        var accountDelay = account == null || limits.Account == null ? TimeSpan.Zero
            : limits.Account.Reserve(account, weight);
        if (limits.Address == null) return accountDelay;
        if (account != null && limits.Guaranteed != null && TryUseShare(quota, limits, account, ipAddress, weight))
            return accountDelay;
        try
        {
            var addressDelay = limits.Address.Reserve(ipAddress, weight);
            return accountDelay > addressDelay ? accountDelay : addressDelay;
        }
        catch (CloudException)
        {
            if (account != null) limits.Account?.AddUsage(account, -weight);
            throw;
        }
    }

    bool TryUseShare(RateQuota quota, LimitSet limits, string account, string ipAddress, double weight)
    {
        double crowding = GetCrowding(quota, account);
        if (!limits.Guaranteed!.TryAcquire(account, weight * Math.Max(1, crowding))) return false;
        if (crowding == 0) return true;
        if (!limits.NewPlayers!.TryAcquire(ipAddress, weight)) return false;
        limits.Address!.AddUsage(ipAddress, weight);
        return true;
    }

    /// <summary>
    /// Counts a request for an IP address. Returns false, and counts nothing, if its limit is reached.
    /// </summary>
    public bool TryAcquire(RateQuota quota, string ipAddress) => GetLimits(quota).Address!.TryAcquire(ipAddress);

    /// <summary>Returns whether the account has a part of its guaranteed share left.</summary>
    public bool IsWithinGuaranteedShare(RateQuota quota, string? account) =>
        account != null && GetLimits(quota).Guaranteed?.GetDelay(account) == TimeSpan.Zero;

    /// <summary>Returns how long the caller would have to wait now because of the account and its IP address.</summary>
    public TimeSpan GetDelay(RateQuota quota, string? account, string ipAddress)
    {
        var accountDelay = GetAccountDelay(quota, account);
        var limits = GetLimits(quota);
        if (limits.Address == null) return accountDelay;
        var addressLimit = limits.Address;
        if (IsWithinGuaranteedShare(quota, account))
            addressLimit = GetCrowding(quota, account!) > 0 ? limits.NewPlayers : null;
        var addressDelay = addressLimit?.GetDelay(ipAddress) ?? TimeSpan.Zero;
        return accountDelay > addressDelay ? accountDelay : addressDelay;
    }

    /// <summary>Returns how long the caller would have to wait now because of the account alone.</summary>
    public TimeSpan GetAccountDelay(RateQuota quota, string? account) =>
        account == null ? TimeSpan.Zero : GetLimits(quota).Account?.GetDelay(account) ?? TimeSpan.Zero;

    /// <summary>
    /// Changes how much an earlier request counts. Later requests have to wait longer, or shorter if the weight is
    /// negative.
    /// </summary>
    public void AddUsage(RateQuota quota, string? account, string ipAddress, double weight)
    {
        var limits = GetLimits(quota);
        double crowding = account != null && limits is { Guaranteed: not null, Address: not null }
            ? GetCrowding(quota, account) : 0;
        if (account != null)
        {
            limits.Account?.AddUsage(account, weight);
            limits.Guaranteed?.AddUsage(account, weight * Math.Max(1, crowding));
        }
        bool isGuaranteed = IsWithinGuaranteedShare(quota, account);
        if (isGuaranteed && crowding > 0) limits.NewPlayers!.AddUsage(ipAddress, weight);
        if (!isGuaranteed || crowding > 0) limits.Address?.AddUsage(ipAddress, weight);
    }
}
