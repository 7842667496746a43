using System.Data.Common;
using System.Text.Json;
using Dapper;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Server;

/// <summary>
/// What players say of themselves on their way into a match. Hero, look, gear and "ready" are their choice, within what they own;
/// all else is as their accounts have it.
/// </summary>
sealed class Entrants(Database database, Lazy<Task<Sim.Content>> content, Action<string> log)
{
    const int MostTries = 120;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(0.5);

    Dictionary<int, InheritInfoAsset>? pieces;

    sealed record Found(string Class, string Data);

    /// <param name="held">what the match knows of him: a hero that it gave him itself stays his</param>
    public async Task<RuntimePlayer> Admit(Place seat, MatchModeType mode, RuntimePlayer said, RuntimePlayer? held)
    {
        var rows = await Read(seat.Player);
        var (account, gear, prices) = (Of("UserForm"), Of("InheritForm"), Of("HeroPriceList"));
        var heroes = (await content.Value).Heroes;
        var unlocked = account.As<Dictionary<string, bool>>("unlockHero") ?? [];
        var sold = prices.As<Dictionary<string, int>>("heroPrice") ?? [];
        var free = mode == MatchModeType.LadderMatching ? [] : prices.As<Dictionary<string, int>>("limitedHeroExemption") ?? [];
        bool areAllFree = mode == MatchModeType.CreateRoom && prices.Flag("roomHeroExemption");
        var right = said with
        {
            UserId = seat.Player, Nickname = account.Text("userName"), AvatrUrl = account.Text("userAvatar"), TeamID = seat.Side, AI = false, UnLockHero = [.. heroes.Where(MayPlay).Select(hero => hero.Index)]
        };
        if (held != null && said.HeroIndex == held.HeroIndex) right = right with { HeroName = held.HeroName, HeroPrototype = LookOf(heroes.ElementAtOrDefault(said.HeroIndex)) ?? held.HeroPrototype };
        else if (heroes.ElementAtOrDefault(said.HeroIndex) is { } hero && MayPlay(hero)) right = right with { HeroName = hero.HeroName, HeroPrototype = LookOf(hero) ?? hero.Prototype };
        else right = right with { HeroIndex = -1, HeroName = null, HeroPrototype = default, Lock = false };
        return Wears(right);

        Row Of(string name) => new(new(name, "", 0, 0, rows.Find(row => row.Class == name) is { } found ? JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(found.Data, CloudJson.Options)! : []));

        bool MayPlay(HeroInfo hero) => unlocked.GetValueOrDefault(hero.HeroName, !sold.ContainsKey(hero.HeroName)) || free.ContainsKey(hero.HeroName) || areAllFree;

        // The skin that he names, if it is his.
        AssetRef<EntityPrototype>? LookOf(HeroInfo? hero)
        {
            int skin = hero == null ? -1 : Array.FindIndex(hero.Skins, skin => skin.Prototype.Equals(said.HeroPrototype));
            return skin >= 0 && (account.As<Dictionary<string, bool>>("unlockSkins") ?? []).GetValueOrDefault($"{hero!.HeroName}_{skin + 1}") ? hero.Skins[skin].Prototype : null;
        }

        // One of his sets, if it is that: the device knows which.
        RuntimePlayer Wears(RuntimePlayer player)
        {
            pieces ??= content.Value.Result.Assets.All<InheritInfoAsset>().ToDictionary(piece => piece.PieceId);
            var owned = gear.As<List<InheritInfo>>("infos") ?? [];
            foreach (var page in gear.As<List<InheritPage>>("inheritPageInfos") ?? [])
            {
                Heirlooms.Sum(page.ids, owned, pieces, out var totals);
                if (Heirlooms.Wear(said, totals) == said) return Heirlooms.Wear(player, totals);
            }
            return Heirlooms.Wear(player, []);
        }
    }

    /// <summary>While the accounts are away, the choice of heroes waits for them.</summary>
    async Task<List<Found>> Read(string who)
    {
        for (int left = MostTries; ; left--)
            try
            {
                return (await database.Read(c => c.QueryAsync<Found>("""
                    select class, data from record where class in ('UserForm', 'InheritForm') and owner = @who and slot = ''
                    union all select class, data from record where class = 'HeroPriceList'
                    """, new { who }))).AsList();
            }
            catch (DbException fault) when (left > 0)
            {
                if (left == MostTries) log("a player has to wait for his hero: " + fault.Message);
                await Task.Delay(pause);
            }
    }
}
