using System.Data.Common;
using Dapper;

namespace Velmora.Server;

/// <summary>The arrival of players in the game, see <see cref="ComeIn"/>: creates missing rows and turns operators' gifts into mail.</summary>
sealed class Arrivals(Database database, RowStore store, Deeds deeds, Settlements settlements, TimeProvider clock, Edition edition)
{
    /// <summary>What testers start with.</summary>
    public const int TesterCoins = 100_000, TesterTickets = 1000, TesterMatches = 10;

    static readonly string[] shared = [Tier.Class, SignInRewards.Class, Prices.Class, Helpers.Class, BattlePassRewardConfig.Class, TaskCatalogue.Class];

    public void Open(Desk desk) => desk.Answers<ComeIn, Arrival>(async (who, _) =>
    {
        await database.Change(work => Receive(work, who));
        return await database.Read(connection => Tell(connection, who));
    });

    /// <summary>Reads the player's data outside the change, because it is long and other changes needn't wait for it.</summary>
    async Task<Arrival> Tell(DbConnection connection, string who)
    {
        var own = await connection.QueryAsync<Stored>(Stored.OneEach(Rights.Held), new { who });
        var everybodys = await connection.QueryAsync<Stored>(Stored.Everybodys(shared));
        return new(clock.GetUtcNow().UtcDateTime, [.. own.Select(static row => Rights.ForOwner(row.Sent))], [.. everybodys.Select(static row => row.Sent)]);
    }

    async Task<bool> Receive(Work work, string who)
    {
        var account = await store.Lock<Account>(work, of: who) ?? await Make(work, who);
        if (edition.IsTestUser) account = await GiveGoods(work, who);
        await deeds.Do(work, who, nameof(ComeIn), FirstRows.Classes, books =>
        {
            FirstRows.Make(books);
            return true;
        });
        await settlements.MakeUp(work, who);
        await Deliver(work, who, account.As<Account>().receivedRewardIds);
        return true;
    }

    async Task<Stored> Make(Work work, string who)
    {
        var user = await Accounts.Read(work, who);
        // New players only meet bots, so testers start with some matches.
        if (edition.IsTestUser)
            await store.Change<Battles>(work, who, static battles =>
                (battles.totalField, battles.matchData) = (TesterMatches, new() { totalField = TesterMatches, level = 1 }));
        return await store.Change<Account>(work, who, account =>
        {
            (account.userName, account.userAvatar, account.freeChangeNameCount, account.isfirstWeekRewards) = (user.Nickname, user.Avatar, 1, true);
            if (edition.IsTestUser) (account.coin, account.cash) = (TesterCoins, TesterTickets);
        });
    }

    /// <summary>Gives testers everything that is sold, including what is new since their last visit.</summary>
    async Task<Stored> GiveGoods(Work work, string who)
    {
        var prices = (await store.Everybodys<Prices>(work))[0];
        return await store.Change<Account>(work, who, account =>
        {
            foreach (string hero in prices.heroPrice.Keys) account.unlockHero[hero] = true;
            foreach (var skin in prices.skins.SelectMany(static hero => hero.skins)) account.unlockSkins[skin.name] = true;
        });
    }

    /// <summary>Turns gifts into mail, once each. Gifts for everybody are listed in the account, and a player's own are marked as received.</summary>
    async Task Deliver(Work work, string who, string received)
    {
        var known = received.Split('&').ToHashSet();
        var presents = (await store.Everybodys(work, HandoutForEverybody.Class)).Where(present => known.Add(present.Id)).ToArray();
        foreach (var present in presents) await store.Add(work, who, present.As<HandoutForEverybody>().ToMail());
        if (presents.Length > 0)
            await store.Change<Account>(work, who,
                account => account.receivedRewardIds += string.Concat(presents.Select(static present => "&" + present.Id)));
        foreach (var row in await RowStore.AllOf<HandoutForPlayer>(work, who))
        {
            var present = row.As<HandoutForPlayer>();
            if (present.isReceive) continue;
            await store.Keep(work, HandoutForPlayer.Class, who, row, new Fields { [nameof(present.isReceive)] = true });
            await store.Add(work, who, present.ToMail());
        }
    }
}
