using System.Data.Common;
using Dapper;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// Creates the players of a match from their accounts. Players can only choose a hero, a skin and heirlooms that they
/// own, and say whether they are ready.
/// </summary>
sealed class MatchPlayerFactory(Database database, Lazy<Task<Sim.Content>> content, ILogger log)
{
    const int Attempts = 5;
    const int MaxAvatarLength = 1000;        // limited, because the ticks that all players get contain it

    static readonly TimeSpan retryDelay = TimeSpan.FromSeconds(0.5);

    Dictionary<int, InheritInfoAsset>? heirloomAssets;

    /// <summary>
    /// Returns the players before they have chosen anything: with their first set of heirlooms, and without a hero.
    /// </summary>
    public async Task<RuntimePlayer[]> CreateInitial(MatchSeat[] seats, MatchModeType mode)
    {
        var heroes = (await content.Value).Heroes;
        var rows = await ReadAccounts(seats.Select(static seat => seat.Player)) ?? throw AccountsUnavailable;
        return [.. seats.Select(seat => ApplyChoices(heroes, rows, seat, mode, [new()], null)[0])];
    }

    /// <param name="choices">
    /// The choices, in the order in which the player made them. The account is read once for all of them.
    /// </param>
    /// <param name="currentPlayer">
    /// The player as the match has them, or null before it begins. They keep a hero that the match has assigned.
    /// </param>
    public async Task<RuntimePlayer[]> ApplyChoices(MatchSeat seat, MatchModeType mode,
        IReadOnlyList<PlayerChoice> choices, RuntimePlayer? currentPlayer)
    {
        var heroes = (await content.Value).Heroes;
        var rows = await ReadAccounts([seat.Player]);
        if (rows != null) return ApplyChoices(heroes, rows, seat, mode, choices, currentPlayer);
        if (currentPlayer == null) throw AccountsUnavailable;
        return [.. choices.Select(choice => ApplyWithoutAccount(choice, currentPlayer, heroes))];
    }

    static CloudException AccountsUnavailable =>
        new(CloudError.TryLater, "player accounts can't be read at the moment");

    RuntimePlayer[] ApplyChoices(HeroInfo[] heroes, StoredRow[] rows, MatchSeat seat, MatchModeType mode,
        IReadOnlyList<PlayerChoice> choices, RuntimePlayer? currentPlayer)
    {
        var account = GetRow<Account>();
        var heirlooms = GetRow<HeirloomInventory>();
        var prices = GetRow<Prices>();
        var freeHeroes = mode == MatchModeType.LadderMatching ? [] : prices.limitedHeroExemption;
        bool areAllHeroesFree = mode == MatchModeType.CreateRoom && prices.roomHeroExemption;
        int[] playableHeroes = [.. heroes.Where(MayPlay).Select(static hero => hero.Index)];
        return [.. choices.Select(CreatePlayer)];

        RuntimePlayer CreatePlayer(PlayerChoice choice)
        {
            var hero = heroes.ElementAtOrDefault(choice.HeroIndex);
            if (hero != null && hero.Index != currentPlayer?.HeroIndex && !playableHeroes.Contains(hero.Index))
                hero = null;
            return Heirlooms.ApplyTo(new RuntimePlayer
            {
                UserId = seat.Player, Nickname = account.userName,
                AvatrUrl = account.userAvatar is { Length: <= MaxAvatarLength } picture ? picture : "",
                TeamID = seat.Side, UnLockHero = [.. playableHeroes],
                HeroIndex = hero?.Index ?? -1, HeroName = hero?.HeroName,
                HeroPrototype = hero == null ? default : GetSkin(hero, choice),
                Lock = choice.Lock && hero != null, IsConfirmStartGame = choice.IsConfirmStartGame
            }, GetAttributes(choice));
        }

        T GetRow<T>() where T : class, IRow, new() =>
            Array.Find(rows, row => row.Class == T.Class && (row.Owner == seat.Player || row.Owner == ""))?.As<T>()
                ?? Row.Empty(T.Class).As<T>();

        bool MayPlay(HeroInfo hero)
        {
            bool hasNoPrice = !prices.heroPrice.ContainsKey(hero.HeroName);
            return account.unlockHero.GetValueOrDefault(hero.HeroName, hasNoPrice)
                || freeHeroes.ContainsKey(hero.HeroName)
                || areAllHeroesFree
                || currentPlayer?.UnLockHero?.Contains(hero.Index) == true;         // allowed when the match began
        }

        AssetRef<EntityPrototype> GetSkin(HeroInfo hero, PlayerChoice choice)
        {
            if (hero.Skins.ElementAtOrDefault(choice.Skin - 1) is not { } skin) return hero.Prototype;
            bool isUnlocked = account.unlockSkins.GetValueOrDefault($"{hero.HeroName}_{choice.Skin}");
            return isUnlocked ? skin.Prototype : hero.Prototype;
        }

        List<AttributeInfo> GetAttributes(PlayerChoice choice)
        {
            heirloomAssets ??= content.Value.Result.Assets.All<InheritInfoAsset>().ToDictionary(piece => piece.PieceId);
            var wornPieces = heirlooms.inheritPageInfos.ElementAtOrDefault(choice.Page)?.ids ?? [];
            Heirlooms.SumAttributes(wornPieces, heirlooms.infos, heirloomAssets, out var totals);
            return totals;
        }
    }

    /// <summary>
    /// Applies a choice while the account can't be read, so that the other players don't have to wait. Allows the
    /// heroes that were allowed when the match began.
    /// </summary>
    static RuntimePlayer ApplyWithoutAccount(PlayerChoice choice, RuntimePlayer currentPlayer, HeroInfo[] heroes)
    {
        if (choice.HeroIndex != currentPlayer.HeroIndex && currentPlayer.UnLockHero!.Contains(choice.HeroIndex))
        {
            var hero = heroes[choice.HeroIndex];
            currentPlayer = currentPlayer with { HeroIndex = hero.Index, HeroName = hero.HeroName,
                HeroPrototype = hero.Prototype };
        }
        bool hasChosenHero = choice.HeroIndex == currentPlayer.HeroIndex && currentPlayer.HeroIndex >= 0;
        return currentPlayer with { IsConfirmStartGame = choice.IsConfirmStartGame,
            Lock = choice.Lock && hasChosenHero };
    }

    /// <returns>Null if the accounts can't be read.</returns>
    async Task<StoredRow[]?> ReadAccounts(IEnumerable<string> players)
    {
        var values = new DynamicParameters();
        string accounts = StoredRow.SelectSingleRows([Account.Class, HeirloomInventory.Class], values, players);
        string sql = $"{accounts} union all {StoredRow.SelectFrom<Prices>()}";
        try
        {
            var rows = await Retry.Run(() => database.Read(c => c.QueryAsync<StoredRow>(sql, values)), Attempts,
                retryDelay, static exception => exception is DbException);
            return [.. rows];
        }
        catch (DbException exception)
        {
            log.LogWarning(exception,
                "Player accounts can't be read. Hero selection uses the data from the start of the match");
            return null;
        }
    }
}
