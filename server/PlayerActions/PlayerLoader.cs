using System.Data.Common;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// Loads a player's data when they enter the game, see <see cref="LoadPlayer"/>. Creates missing rows, and turns
/// rewards from operators into mail.
/// </summary>
sealed class PlayerLoader(Database database, RowStore store, PlayerActions playerActions, Settlements settlements,
    TimeProvider clock, Edition edition)
{
    /// <summary>Coins, tickets and matches with which testers start.</summary>
    public const int TesterCoins = 100_000, TesterTickets = 1000, TesterMatches = 10;

    static readonly string[] globalClasses = [RankLevel.Class, SignInRewards.Class, Prices.Class, ChatModerators.Class,
        BattlePassRewardConfig.Class, TaskCatalogue.Class];

    public void RegisterHandlers(RequestDispatcher dispatcher) =>
        dispatcher.Handle<LoadPlayer, PlayerSnapshot>(async (accountId, _) =>
    {
        await database.RunTransaction(work => PreparePlayer(work, accountId));
        return await database.Read(connection => ReadPlayerData(connection, accountId));
    });

    /// <summary>
    /// Reads the player's data after the transaction, because there is much of it, and other changes would have to
    /// wait.
    /// </summary>
    async Task<PlayerSnapshot> ReadPlayerData(DbConnection connection, string accountId)
    {
        var playerRows = await connection.QueryAsync<StoredRow>(StoredRow.SelectSingleRows(RowPolicy.SyncedClasses),
            new { accountId });
        var globalRows = await connection.QueryAsync<StoredRow>(StoredRow.SelectGlobal(globalClasses));
        return new(clock.GetUtcNow().UtcDateTime,
            [.. playerRows.Select(static row => RowPolicy.ForOwner(row.AsRowData))],
            [.. globalRows.Select(static row => row.AsRowData)]);
    }

    async Task<bool> PreparePlayer(UnitOfWork work, string accountId)
    {
        var account = await store.Lock<Account>(work, owner: accountId)
            ?? await CreateAccountRow(work, accountId);
        if (edition.IsTestUser) account = await UnlockEverything(work, accountId);
        await playerActions.Execute(work, accountId, nameof(LoadPlayer), InitialRows.Classes, context =>
        {
            InitialRows.CreateMissing(context);
            return true;
        });
        await settlements.SettleMissed(work, accountId);
        await TurnRewardsIntoMail(work, accountId, account.As<Account>().receivedRewardIds);
        return true;
    }

    async Task<StoredRow> CreateAccountRow(UnitOfWork work, string accountId)
    {
        var user = await Accounts.GetUser(work, accountId);
        // New players only meet bots, so testers start with some matches.
        if (edition.IsTestUser)
            await store.Update<MatchStatistics>(work, accountId, static statistics =>
            {
                statistics.totalField = TesterMatches;
                statistics.matchData = new() { totalField = TesterMatches, level = 1 };
            });
        return await store.Update<Account>(work, accountId, account =>
        {
            account.userName = user.Nickname;
            account.userAvatar = user.Avatar;
            account.freeChangeNameCount = 1;
            account.isfirstWeekRewards = true;
            if (edition.IsTestUser) (account.coin, account.cash) = (TesterCoins, TesterTickets);
        });
    }

    /// <summary>Gives testers everything that is sold, including what is new since their last visit.</summary>
    async Task<StoredRow> UnlockEverything(UnitOfWork work, string accountId)
    {
        var prices = (await store.GetGlobal<Prices>(work))[0];
        return await store.Update<Account>(work, accountId, account =>
        {
            foreach (string hero in prices.heroPrice.Keys) account.unlockHero[hero] = true;
            foreach (var skin in prices.skins.SelectMany(static hero => hero.skins))
                account.unlockSkins[skin.name] = true;
        });
    }

    /// <summary>
    /// Turns operators' rewards into mail, each once. The account lists the rewards for everybody that the player has
    /// received. Rewards for a single player are marked as received.
    /// </summary>
    async Task TurnRewardsIntoMail(UnitOfWork work, string accountId, string received)
    {
        var receivedIds = received.Split('&').ToHashSet();
        var globalGifts = await store.GetGlobal(work, RewardForAllPlayers.Class);
        var gifts = globalGifts.Where(globalGift => receivedIds.Add(globalGift.Id)).ToArray();
        foreach (var globalGift in gifts)
            await store.Add(work, accountId, globalGift.As<RewardForAllPlayers>().ToMail());
        if (gifts.Length > 0)
            await store.Update<Account>(work, accountId,
                account =>
                    account.receivedRewardIds += string.Concat(gifts.Select(static globalGift =>
                        "&" + globalGift.Id)));
        foreach (var row in await RowStore.GetAll<RewardForPlayer>(work, accountId))
        {
            var gift = row.As<RewardForPlayer>();
            if (gift.isReceive) continue;
            await store.SaveFields(work, RewardForPlayer.Class, accountId, row,
                new Fields { [nameof(gift.isReceive)] = true });
            await store.Add(work, accountId, gift.ToMail());
        }
    }
}
