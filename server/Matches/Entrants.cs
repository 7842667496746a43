using System.Data.Common;
using Dapper;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// Who the players of a match are. Hero, look, gear and "ready" are their choice, within what they own; all else is as their
/// accounts have it.
/// </summary>
sealed class Entrants(Database database, Lazy<Task<Sim.Content>> content, ILogger log)
{
    const int Attempts = 5;
    const int LongestAddress = 1000;        // of a picture: everybody's record is in the ticks of all

    static readonly TimeSpan pause = TimeSpan.FromSeconds(0.5);

    Dictionary<int, InheritInfoAsset>? pieces;

    /// <summary>Whoever has a seat, before he has said anything: in his first set, and still without a hero.</summary>
    public async Task<RuntimePlayer[]> Expect(MatchSeat[] seats, MatchModeType mode)
    {
        var heroes = (await content.Value).Heroes;
        var rows = await Read(seats.Select(static seat => seat.Player)) ?? throw Away;
        return [.. seats.Select(seat => Admit(heroes, rows, seat, mode, [new()], null)[0])];
    }

    /// <param name="choices">one after the other: his account is looked up for all of them together</param>
    /// <param name="held">what the match knows of him: a hero that it gave him itself stays his</param>
    public async Task<RuntimePlayer[]> Admit(MatchSeat seat, MatchModeType mode, IReadOnlyList<PlayerChoice> choices, RuntimePlayer? held)
    {
        var heroes = (await content.Value).Heroes;
        if (await Read([seat.Player]) is { } rows) return Admit(heroes, rows, seat, mode, choices, held);
        return held != null ? [.. choices.Select(choice => Choose(choice, held, heroes))] : throw Away;
    }

    static CloudException Away => new(Refused.Later, "the accounts are away");

    RuntimePlayer[] Admit(HeroInfo[] heroes, Stored[] rows, MatchSeat seat, MatchModeType mode, IReadOnlyList<PlayerChoice> choices, RuntimePlayer? held)
    {
        var (account, gear, prices) = (Of<Account>(), Of<Gear>(), Of<Prices>());
        var free = mode == MatchModeType.LadderMatching ? [] : prices.limitedHeroExemption;
        bool areAllFree = mode == MatchModeType.CreateRoom && prices.roomHeroExemption;
        int[] own = [.. heroes.Where(MayPlay).Select(static hero => hero.Index)];
        return [.. choices.Select(Make)];

        RuntimePlayer Make(PlayerChoice choice)
        {
            var hero = heroes.ElementAtOrDefault(choice.HeroIndex);
            if (hero != null && hero.Index != held?.HeroIndex && !own.Contains(hero.Index)) hero = null;
            return Heirlooms.Wear(new RuntimePlayer
            {
                UserId = seat.Player, Nickname = account.userName, AvatrUrl = account.userAvatar is { Length: <= LongestAddress } picture ? picture : "",
                TeamID = seat.Side, UnLockHero = [.. own],
                HeroIndex = hero?.Index ?? -1, HeroName = hero?.HeroName, HeroPrototype = hero == null ? default : LookOf(hero, choice),
                Lock = choice.Lock && hero != null, IsConfirmStartGame = choice.IsConfirmStartGame
            }, Worn(choice));
        }

        T Of<T>() where T : class, IRow, new() =>
            Array.Find(rows, row => row.Class == T.Class && (row.Owner == seat.Player || row.Owner == ""))?.As<T>() ?? Row.Empty(T.Class).As<T>();

        bool MayPlay(HeroInfo hero) =>
            account.unlockHero.GetValueOrDefault(hero.HeroName, !prices.heroPrice.ContainsKey(hero.HeroName)) || free.ContainsKey(hero.HeroName) || areAllFree
            || held?.UnLockHero?.Contains(hero.Index) == true;                // as the match began

        AssetRef<EntityPrototype> LookOf(HeroInfo hero, PlayerChoice choice) =>
            hero.Skins.ElementAtOrDefault(choice.Skin - 1) is { } skin && account.unlockSkins.GetValueOrDefault($"{hero.HeroName}_{choice.Skin}")
                ? skin.Prototype : hero.Prototype;

        List<AttributeInfo> Worn(PlayerChoice choice)
        {
            pieces ??= content.Value.Result.Assets.All<InheritInfoAsset>().ToDictionary(piece => piece.PieceId);
            Heirlooms.Sum(gear.inheritPageInfos.ElementAtOrDefault(choice.Page)?.ids ?? [], gear.infos, pieces, out var totals);
            return totals;
        }
    }

    /// <summary>His account is away, and the others don't wait for it: he takes one of the heroes that were his as the match began.</summary>
    static RuntimePlayer Choose(PlayerChoice choice, RuntimePlayer held, HeroInfo[] heroes)
    {
        if (choice.HeroIndex != held.HeroIndex && held.UnLockHero!.Contains(choice.HeroIndex) && heroes[choice.HeroIndex] is var hero)
            held = held with { HeroIndex = hero.Index, HeroName = hero.HeroName, HeroPrototype = hero.Prototype };
        return held with { IsConfirmStartGame = choice.IsConfirmStartGame, Lock = choice.Lock && choice.HeroIndex == held.HeroIndex && held.HeroIndex >= 0 };
    }

    /// <returns>null: the accounts are away</returns>
    async Task<Stored[]?> Read(IEnumerable<string> players)
    {
        var values = new DynamicParameters();
        string all = $"{Stored.OneEach([Account.Class, Gear.Class], values, players)} union all {Stored.Any<Prices>()}";
        try { return [.. await Retry.Run(() => database.Read(c => c.QueryAsync<Stored>(all, values)), Attempts, pause, static fault => fault is DbException)]; }
        catch (DbException fault)
        {
            log.LogWarning(fault, "a player chooses his hero without his account");
            return null;
        }
    }
}
