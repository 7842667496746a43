namespace Velmora.Server;

/// <summary>How often somebody may do something: with his account, and all together who come from one address.</summary>
/// <param name="What">as the table in README.md calls it</param>
/// <param name="Account">null: it isn't counted for the account</param>
/// <param name="House">null: nor for the address</param>
/// <param name="Own">the part of it that an account has whatever its neighbours do: as much as it needs to play, and a crowd of made-up players
/// gets little by it</param>
sealed record Allowance(string What, Rate? Account, Rate? House = null, double Own = .1);

/// <summary>How much of something somebody may have at a time; 0: it isn't counted.</summary>
/// <param name="What">as the table in README.md calls it</param>
/// <param name="All">whoever comes, on one machine</param>
sealed record Share(string What, long Account, long House = 0, long All = 0);

/// <summary>
/// What each account and each address has used up of its allowances, on this machine. A small part of what an account may do is its own:
/// for that nobody waits, whatever his neighbours do, and they don't wait for him.
/// </summary>
/// <param name="speed">see <see cref="ServerOptions.LimitSpeed"/></param>
sealed class Ledger(TimeProvider clock, double speed = 1)
{
    sealed record Page(RateLimit? Account, RateLimit? Own, RateLimit? House)
    {
        /// <summary>He has had no more than his own part: his address has nothing to do with it.</summary>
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

    /// <summary>How long he has to wait for his turn, because he or his neighbours came so often before.</summary>
    /// <param name="account">null: nobody has signed in</param>
    /// <param name="weight">for how many it counts</param>
    /// <exception cref="CloudException">He would have to wait for too long, and hasn't come.</exception>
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

    /// <summary>Whether somebody may come from there at this moment.</summary>
    public bool Admits(Allowance what, string house) => Of(what).House!.IsOn(house);

    /// <summary>Something of his own part is left: he has asked for little lately.</summary>
    public bool IsModest(Allowance what, string? account) => account != null && Of(what).Own?.IsOn(account, weight: 0) == true;

    /// <summary>Until his share has grown to what he and his neighbours have had.</summary>
    public TimeSpan Debt(Allowance what, string? account, string house)
    {
        var (own, page) = (OwnDebt(what, account), Of(what));
        if (page.IsModest(account)) return own;
        var all = page.House!.Debt(house);
        return own > all ? own : all;
    }

    /// <summary>The same without his neighbours.</summary>
    public TimeSpan OwnDebt(Allowance what, string? account) => account == null ? TimeSpan.Zero : Of(what).Account?.Debt(account) ?? TimeSpan.Zero;

    /// <summary>It was more than he had asked for, or less: his next turn comes later, or sooner.</summary>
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
