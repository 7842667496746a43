namespace Velmora.Server;

/// <summary>A rate limit for an account, and for all clients at an IP address together.</summary>
/// <param name="What">The name in the table in README.md.</param>
/// <param name="Account">Null: no limit for accounts.</param>
/// <param name="House">Null: no limit for IP addresses.</param>
/// <param name="Own">
/// The part of the account's limit that its neighbours can't use up. It is enough to play, and a crowd of invented players gains little by it.
/// </param>
sealed record Allowance(string What, Rate? Account, Rate? House = null, double Own = .1);

/// <summary>A limit on what a client may have at the same time; 0: no limit.</summary>
/// <param name="What">The name in the table in README.md.</param>
/// <param name="All">The limit for everybody on one server.</param>
sealed record Share(string What, long Account, long House = 0, long All = 0);

/// <summary>
/// What accounts and IP addresses have used up of their rate limits on this server. A small part of an account's limit is its own: within that
/// it never waits for its neighbours, and they don't wait for it.
/// </summary>
/// <param name="speed">See <see cref="ServerOptions.LimitSpeed"/>.</param>
sealed class Ledger(TimeProvider clock, double speed = 1)
{
    sealed record Page(RateLimit? Account, RateLimit? Own, RateLimit? House)
    {
        /// <summary>Whether the account is within its own part, so that the limit of its IP address doesn't matter.</summary>
        public bool IsModest(string? account) => House == null || account != null && Own?.Debt(account) == TimeSpan.Zero;
    }

    readonly Dictionary<Allowance, Page> pages = [];

    Page Of(Allowance what)
    {
        lock (pages)
            return pages.TryGetValue(what, out var page) ? page : pages[what] = new(Open(what.Account), Open(what.Account, what.Own), Open(what.House));

        RateLimit? Open(Rate? rate, double part = 1) => rate is { } known
            ? new(known with { PerSecond = known.PerSecond * speed * part, AtOnce = Math.Max((int)(known.AtOnce * part), 1) }, clock) : null;
    }

    /// <summary>Returns how long the caller must wait, because the account or its neighbours came too often before.</summary>
    /// <param name="account">Null before sign-in.</param>
    /// <param name="weight">How many requests this one counts for.</param>
    /// <exception cref="CloudException">The caller would have to wait too long. The request doesn't count.</exception>
    public TimeSpan Wait(Allowance what, string? account, string house, double weight = 1)
    {
        var page = Of(what);
        var own = account == null || page.Account == null ? TimeSpan.Zero : page.Account.Wait(account, weight);
        if (page.House == null || account != null && page.Own?.IsOn(account, weight) == true) return own;
        try
        {
            var all = page.House.Wait(house, weight);
            return own > all ? own : all;
        }
        catch (CloudException)
        {
            if (account != null) page.Account?.Add(account, -weight);
            throw;
        }
    }

    /// <summary>Returns whether a client may come from this IP address now.</summary>
    public bool Admits(Allowance what, string house) => Of(what).House!.IsOn(house);

    /// <summary>Returns whether something of the account's own part is left, because it has requested little lately.</summary>
    public bool IsModest(Allowance what, string? account) => account != null && Of(what).Own?.IsOn(account, weight: 0) == true;

    /// <summary>Returns how long it takes until the limit has made up for what the account and its neighbours have used.</summary>
    public TimeSpan Debt(Allowance what, string? account, string house)
    {
        var (own, page) = (OwnDebt(what, account), Of(what));
        if (page.IsModest(account)) return own;
        var all = page.House!.Debt(house);
        return own > all ? own : all;
    }

    /// <summary>Returns the same without the neighbours.</summary>
    public TimeSpan OwnDebt(Allowance what, string? account) => account == null ? TimeSpan.Zero : Of(what).Account?.Debt(account) ?? TimeSpan.Zero;

    /// <summary>Corrects what a request counts for. The next one has to wait longer, or less.</summary>
    public void Add(Allowance what, string? account, string house, double weight)
    {
        var page = Of(what);
        if (account != null)
        {
            page.Account?.Add(account, weight);
            page.Own?.Add(account, weight);
        }
        if (!page.IsModest(account)) page.House!.Add(house, weight);
    }
}
