/*
 * Answers a player's arrival in a single database change. The account row is locked, or made for a
 * newcomer; then first rows are added, settlements are made up, and waiting presents become
 * letters. The player's own rows and everybody's are read last, so the reply shows what those
 * steps have just written. It also carries the server's time.
 */
namespace Velmora.Server;

/// <summary>Receives players, see <see cref="ComeIn"/>: makes their rows, and what operators give becomes letters.</summary>
sealed class Arrivals(Database database, Records records, Deeds deeds, Settlements settlements, Ids ids, TimeProvider clock, Edition edition)
{
    /// <summary>What testers begin with.</summary>
    public const int TesterCoins = 100_000, TesterTickets = 1000, TesterMatches = 10;

    static readonly string[] shared = ["RankData", "SignInData", Prices.Class, "ChatManageForm", BattlePassRewardConfig.Class, DailyTasks.Catalogue];

    public void Open(Desk desk) => desk.Answers<ComeIn, Arrival>((who, _) => database.Change(work => Receive(work, who)));

    async Task<Arrival> Receive(Work work, string who)
    {
        // An existing account stays locked for the rest of the work, so two arrivals of one player
        // can't both deliver the same presents.
        var account = await records.Lock(work, Account.Class, null, who) ?? await Make(work, who);
        await deeds.Do(work, who, nameof(ComeIn), FirstRows.Classes, books =>
        {
            FirstRows.Make(books);
            return true;
        });
        await settlements.MakeUp(work, who);
        await Deliver(work, who, account.As<Account>().receivedRewardIds);
        var own = new List<RowData>();
        // Only rows with an empty slot are sent, at most one for each class. A class without such
        // a row is left out, and what is sent passes through Rights.ForOwner.
        foreach (string name in Rights.OneEach.Append("_User"))
            if (await work.First<Stored>($"{Stored.Where} class = @name and owner = @who and slot = ''", new { name, who }) is { } row) own.Add(Rights.ForOwner(row.In(name)));
        var everybodys = new List<RowData>();
        foreach (string name in shared) everybodys.AddRange((await records.Everybodys(work, name)).Select(row => row.In(name)));
        return new(clock.GetUtcNow().UtcDateTime, [.. own], [.. everybodys]);
    }

    async Task<Stored> Make(Work work, string who)
    {
        // The player's _User row must exist before he comes in, because the account takes its name
        // and avatar from there.
        var user = Accounts.AsUser((await work.First<Stored>($"{Stored.Where} class = '_User' and id = @who", new { who }))!);
        // Read in each edition, though only testers' accounts use it, so at least one Prices row
        // must exist.
        var prices = (await records.Everybodys<Prices>(work))[0];
        // Newcomers meet nobody.
        if (edition.IsTestUser) await records.Keep(work, "BattleData", who, null, new Fields { ["totalField"] = TesterMatches, ["matchData"] = new { totalField = TesterMatches, level = 1 } });
        return await records.Change<Account>(work, who, account =>
        {
            (account.userName, account.userAvatar, account.freeChangeNameCount, account.isfirstWeekRewards) = (user.Nickname, user.Avatar, 1, true);
            if (edition.IsTestUser) GiveAll(account, prices);
        });
    }

    /// <summary>Testers have everything that is sold.</summary>
    static void GiveAll(Account account, Prices prices)
    {
        (account.coin, account.cash) = (TesterCoins, TesterTickets);
        account.unlockHero = prices.heroPrice.Keys.ToDictionary(static hero => hero, static _ => true);
        // ToDictionary throws on a repeated key, so a skin's name must be unique across all
        // heroes, not just within one.
        account.unlockSkins = prices.skins.SelectMany(static hero => hero.skins).ToDictionary(static skin => skin.name, static _ => true);
    }

    /// <summary>Everybody's presents are remembered in the account, a player's own are marked: each comes once.</summary>
    async Task Deliver(Work work, string who, string received)
    {
        var known = received.Split('&').ToHashSet();
        // Add is true only for an ID not yet in the set, which leaves the new presents. ToArray
        // matters: running the query again would find each ID known and yield nothing.
        var presents = (await records.Everybodys(work, "RewardsEveryoneForm")).Where(present => known.Add(present.Id)).ToArray();
        foreach (var present in presents) await Write(work, who, new(present.In("")));
        // Each ID is appended behind an "&": after presents 7 and 9 the text ends in "&7&9", which
        // Split turns back into both. An ID must not contain "&" itself.
        if (presents.Length > 0) await records.Change<Account>(work, who, account => account.receivedRewardIds += string.Concat(presents.Select(static present => "&" + present.Id)));
        foreach (var row in await work.All<Stored>($"{Stored.Where} class = 'RewardsPersonalForm' and owner = @who order by created, id", new { who }))
        {
            var present = new Row(row.In(""));
            if (present.Flag("isReceive")) continue;
            // The mark and the letter belong to the same work, so a present is not marked without
            // its letter.
            await records.Keep(work, "RewardsPersonalForm", who, row, new Fields { ["isReceive"] = true });
            await Write(work, who, present);
        }
    }

    /// <summary>
    /// The letter only carries the reward's type and content; nothing is added to the account here.
    /// </summary>
    Task Write(Work work, string who, Row present) => records.Insert(work, "MailForm", ids.Next(), who, new Fields
    {
        ["userId"] = who, ["title"] = present.Text("title"), ["content"] = present.Text("describe"), ["rewardType"] = present.Int("rewardType"), ["rewardContent"] = present.Text("rewardContent"), ["type"] = 0, ["isReceive"] = false
    }, isOnly: false);
}
