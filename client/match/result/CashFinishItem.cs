using Velmora.Client.Lobby;

namespace Velmora.Client.Match;

/// <summary>
/// A player's row among the results of a ladder match, with the stake, the gain and the change of the ladder score.
/// </summary>
static class CashFinishItem
{
    const float BonusHeight = 14;
    const string Up = "#ed3333", Down = "#37ed33", Gain = "#A8F07E", Loss = "#FF9A86";

    /// <param name="hero">null if the row isn't used</param>
    public static void Show(Node row, MatchScores scores, HeroResult? hero)
    {
        row.Visible = hero != null;
        if (hero == null) return;
        bool isOwn = hero == scores.LocalHero;
        bool isOwnTeam = hero.Team == scores.LocalHero?.Team;
        bool isBest = scores.IsBest(hero);
        bool hasWon = hero.Team == scores.WinTeam;
        row.Find("ownerBg").Visible = isOwn;
        row.Find<Widget>("side").Look = FinishRow.SideOf(isOwnTeam);
        row.Find<Widget>("portraitImg").Look = "bust/" + HeroLooks.FindDrawing(hero.Worn);
        row.Find<Widget>("nameTxt").Text = FinishRow.NameOf(hero.Nickname, isOwn, isOwnTeam);
        var medal = row.Find<Widget>("mvp");
        medal.Visible = isBest;
        medal.Look = hasWon ? "best" : "best_lost";
        int climbs = scores.IsScoreImpunity(hero) ? 0 : scores.GetLadderChange(hero);
        row.Find<Widget>("ladderPointsTxt").Text =
            $"{GetLadderScore(hero.UserId)} <color={(climbs < 0 ? Down : Up)}>({Signed(climbs)})</color>";
        row.Find<Widget>("investmentTxt").Text = Numbers.Format(hero.Stake);
        int gains = scores.GetTickets(hero);
        var cash = row.Find<Widget>("addCashTxt");
        cash.Text = $"<color={(gains < 0 ? Loss : Gain)}>{Signed(gains)}</color>";
        var comfort = row.Find<Widget>("compensate");
        comfort.Visible = isBest && !hasWon;
        comfort.Text = MenuManager.Localization("天梯补偿") + "20%";
        if (comfort.Visible) cash.Position.Y -= BonusHeight;
    }

    static string Signed(int number) => number > 0 ? "+" + Numbers.Format(number) : Numbers.Format(number);

    /// <summary>
    /// Returns the player's ladder score before the match. If it is unknown, returns the score with which all players
    /// start.
    /// </summary>
    static int GetLadderScore(string userId) =>
        GameLobby.Instance.MatchEntry.LadderScores.GetValueOrDefault(userId, TapLeaderboard.FirstScore);
}
