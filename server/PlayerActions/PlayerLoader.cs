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
        await database.RunTransaction(transaction => PreparePlayer(transaction, accountId));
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

    async Task<bool> PreparePlayer(Transaction transaction, string accountId)
    {
        var account = await store.Lock<Account>(transaction, owner: accountId)
            ?? await CreateAccountRow(transaction, accountId);
        if (edition.IsTestUser) account = await UnlockEverything(transaction, accountId);
        await playerActions.Execute(transaction, accountId, nameof(LoadPlayer), InitialRows.Classes, context =>
        {
            InitialRows.CreateMissing(context);
            return true;
        });
        await settlements.SettleMissed(transaction, accountId);
        await TurnRewardsIntoMail(transaction, accountId, account.As<Account>().receivedRewardIds);
        return true;
    }

    async Task<StoredRow> CreateAccountRow(Transaction transaction, string accountId)
    {
        var user = await Accounts.GetUser(transaction, accountId);
        // New players only meet bots, so testers start with some matches.
        if (edition.IsTestUser)
            await store.Update<MatchStatistics>(transaction, accountId, static statistics =>
            {
                statistics.totalField = TesterMatches;
                statistics.matchData = new() { totalField = TesterMatches, level = 1 };
            });
        return await store.Update<Account>(transaction, accountId, account =>
        {
            account.userName = user.Nickname;
            account.userAvatar = user.Avatar;
            account.freeChangeNameCount = 1;
            account.isfirstWeekRewards = true;
            if (!edition.IsTestUser) return;
            account.coin = TesterCoins;
            account.cash = TesterTickets;
        });
    }

    /// <summary>Gives testers everything that is sold, including what is new since their last visit.</summary>
    async Task<StoredRow> UnlockEverything(Transaction transaction, string accountId)
    {
        var prices = (await store.GetGlobal<Prices>(transaction))[0];
        return await store.Update<Account>(transaction, accountId, account =>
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
    async Task TurnRewardsIntoMail(Transaction transaction, string accountId, string receivedIdList)
    {
        var receivedIds = receivedIdList.Split('&').ToHashSet();
        var globalRewards = await store.GetGlobal(transaction, RewardForAllPlayers.Class);
        var newRewards = globalRewards.Where(globalReward => !receivedIds.Contains(globalReward.Id)).ToArray();
        foreach (var globalReward in newRewards)
            await store.Add(transaction, accountId, globalReward.As<RewardForAllPlayers>().ToMail());
        if (newRewards.Length > 0)
            await store.Update<Account>(transaction, accountId,
                account =>
                    account.receivedRewardIds += string.Concat(newRewards.Select(static globalReward =>
                        "&" + globalReward.Id)));
        foreach (var row in await RowStore.GetAll<RewardForPlayer>(transaction, accountId))
        {
            var reward = row.As<RewardForPlayer>();
            if (reward.isReceive) continue;
            await store.SaveFields(transaction, RewardForPlayer.Class, accountId, row,
                new Fields { [nameof(reward.isReceive)] = true });
            await store.Add(transaction, accountId, reward.ToMail());
        }
    }
}
