/*
 * Turns rated heroes into the entries of a match record. ResultOf converts each hero of one team
 * with GetPlayerInfo and joins the entries to one text, while GetPlayerInfo uses Share to set a
 * hero's numbers against its own team's totals.
 */
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>The match as its row in the records has it.</summary>
public sealed partial class MatchScores
{
    public string KillScore => $"{Kills[0]}/{Kills[1]}";

    /// <summary>What others read of a team.</summary>
    public string ResultOf(int team) => PlayerInfo.Join(Team(team).Select(GetPlayerInfo));

    public PlayerInfo GetPlayerInfo(HeroResult hero)
    {
        var (did, team) = (hero.Did, Team(hero.Team));
        return new()
        {
            userName = hero.Nickname, userId = hero.UserId, heroGuid = hero.Info, level = hero.Level, kda = $"{did.HeroKills}/{did.Deaths}/{did.HeroAssists}",
            equipmentId = string.Concat(hero.Items.Select(static item => item + "/")), score = hero.Score, isMvp = GetMvp(hero.Team) == hero,
            damage = did.TotalDamage.FloorToInt, sufferDamage = did.TotalSufferDamage.FloorToInt, coin = hero.TotalCoins.FloorToInt,
            damagePercentVal = Share(did.TotalDamage, team.Sum(static mate => mate.Did.TotalDamage.FloorToInt)),
            sufferDamagePercentVal = Share(did.TotalSufferDamage, team.Sum(static mate => mate.Did.TotalSufferDamage.FloorToInt)),
            coinPercentVal = Share(hero.TotalCoins, team.Sum(static mate => mate.TotalCoins.FloorToInt)),
        };
    }

    /// <summary>
    /// The total sums values that were rounded down, but own keeps its fraction: a lone hero with
    /// 2.5 against a total of 2 would get 1.25 without the clamp. A total below 1 gives 0, which
    /// avoids dividing by zero.
    /// </summary>
    static float Share(Fp own, int team) => team < 1 ? 0 : Math.Clamp(own.ToFloat() / team, 0, 1);
}
