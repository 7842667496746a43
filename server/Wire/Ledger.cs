namespace Velmora.Server;

/// <summary>How often somebody may do something: with his account, and all together who come from one address.</summary>
/// <param name="What">as the table in README.md calls it</param>
/// <param name="Account">null: it isn't counted for the account</param>
/// <param name="House">null: nor for the address</param>
sealed record Allowance(string What, Rate? Account, Rate? House = null);

/// <summary>How much of something somebody may have at a time; 0: it isn't counted.</summary>
/// <param name="What">as the table in README.md calls it</param>
/// <param name="All">whoever comes, on one machine</param>
sealed record Share(string What, long Account, long House = 0, long All = 0);

/// <summary>What each account and each address has used up of its allowances, on this machine.</summary>
/// <param name="speed">see <see cref="ServerOptions.LimitSpeed"/></param>
sealed class Ledger(TimeProvider clock, double speed = 1)
{
    sealed record Page(RateLimit? Account, RateLimit? House);

    readonly Dictionary<Allowance, Page> pages = [];

    Page Of(Allowance what)
    {
        lock (pages)
            return pages.TryGetValue(what, out var page) ? page : pages[what] = new(Open(what.Account), Open(what.House));

        RateLimit? Open(Rate? rate) => rate is { } known ? new(known with { PerSecond = known.PerSecond * speed }, clock) : null;
    }

    /// <summary>How long he has to wait for his turn, because he or his neighbours came so often before.</summary>
    /// <param name="account">null: nobody has signed in</param>
    /// <param name="weight">for how many it counts</param>
    /// <exception cref="CloudException">He would have to wait for too long, and hasn't come.</exception>
    public TimeSpan Wait(Allowance what, string? account, string house, double weight = 1)
    {
        var page = Of(what);
        var own = account == null || page.Account == null ? TimeSpan.Zero : page.Account.Wait(account, weight);
        if (page.House == null) return own;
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

    /// <summary>Until his share has grown to what he and his neighbours have had.</summary>
    public TimeSpan Debt(Allowance what, string? account, string house)
    {
        var page = Of(what);
        var (own, all) = (account == null ? null : page.Account?.Debt(account), page.House?.Debt(house));
        return own > all || all == null ? own ?? TimeSpan.Zero : all.Value;
    }

    /// <summary>It was more than he had asked for, or less: his next turn comes later, or sooner.</summary>
    public void Add(Allowance what, string? account, string house, double weight)
    {
        var page = Of(what);
        if (account != null) page.Account?.Add(account, weight);
        page.House?.Add(house, weight);
    }
}
