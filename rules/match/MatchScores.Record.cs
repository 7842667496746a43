using Velmora.Engine;

namespace Velmora.Rules;

// Converts the results of a match for the players' match history.
public sealed partial class MatchScores
{
    public string KillScore => $"{Kills[0]}/{Kills[1]}";

    /// <summary>Returns the results of a team for a record, as text.</summary>
    public string FormatTeam(int team) => PlayerInfo.Join(GetTeam(team).Select(GetPlayerInfo));

    public PlayerInfo GetPlayerInfo(HeroResult hero)
    {
        var stats = hero.Did;
        var info = new PlayerInfo
        {
            userName = hero.Nickname,
            userId = hero.UserId,
            heroGuid = hero.Info,
            level = hero.Level,
            kda = $"{stats.HeroKills}/{stats.Deaths}/{stats.HeroAssists}",
            equipmentId = string.Concat(hero.Items.Select(static item => item + "/")),
            score = hero.Score,
            isMvp = GetMvp(hero.Team) == hero,
        };
        (info.damage, info.damagePercentVal) = GetWithTeamShare(hero, static member => member.Did.TotalDamage);
        (info.sufferDamage, info.sufferDamagePercentVal) =
            GetWithTeamShare(hero, static member => member.Did.TotalSufferDamage);
        (info.coin, info.coinPercentVal) = GetWithTeamShare(hero, static member => member.TotalCoins);
        return info;
    }

    /// <summary>Returns one of the hero's numbers, and its share of the team's total.</summary>
    (int Value, float Share) GetWithTeamShare(HeroResult hero, Func<HeroResult, Fp> getValue)
    {
        var value = getValue(hero);
        int total = GetTeam(hero.Team).Sum(teamMate => getValue(teamMate).FloorToInt);
        return (value.FloorToInt, total < 1 ? 0 : Math.Clamp(value.ToFloat() / total, 0, 1));
    }
}
