using System.Globalization;
using Velmora.Client.Lobby;

namespace Velmora.Client.Match;

/// <summary>
/// A player's row among the results of a ladder match, with the stake, the gain and the change of the ladder score.
/// </summary>
static class CashFinishItem
{
    const string ScoreUpColour = "#ed3333", ScoreDownColour = "#37ed33", TicketGainColour = "#A8F07E",
        TicketLossColour = "#FF9A86";

    /// <param name="hero">null if the row isn't used</param>
    public static void Show(Node row, MatchScores scores, HeroResult? hero)
    {
        row.Visible = hero != null;
        if (hero == null) return;
        bool isLocalHero = hero == scores.LocalHero;
        bool isOwnTeam = hero.Team == scores.LocalHero?.Team;
        bool isBest = scores.IsBest(hero);
        bool hasWon = hero.Team == scores.WinTeam;
        row.Find("ownerBg").Visible = isLocalHero;
        row.Find<Widget>("side").Look = FinishRow.GetTeamLook(isOwnTeam);
        row.Find<Widget>("portraitImg").Look = "bust/" + HeroLooks.FindDrawing(hero.Worn);
        row.Find<Widget>("nameTxt").Text = FinishRow.FormatName(hero.Nickname, isLocalHero, isOwnTeam);
        var medal = row.Find<Widget>("mvp");
        medal.Visible = isBest;
        medal.Look = hasWon ? "best" : "best_lost";
        int ladderChange = scores.IsScoreImpunity(hero) ? 0 : scores.GetLadderChange(hero);
        string changeColour = ladderChange < 0 ? ScoreDownColour : ScoreUpColour;
        row.Find<Widget>("ladderPointsTxt").Text =
            $"{GetLadderScore(hero.UserId)} <color={changeColour}>({FormatSigned(ladderChange)})</color>";
        row.Find<Widget>("investmentTxt").Text = Numbers.Format(hero.Stake);
        int tickets = scores.GetTickets(hero);
        var cash = row.Find<Widget>("addCashTxt");
        cash.Text = $"<color={(tickets < 0 ? TicketLossColour : TicketGainColour)}>{FormatSigned(tickets)}</color>";
        var compensation = row.Find<Widget>("compensate");
        compensation.Visible = isBest && !hasWon && scores.CountsFor(hero);
        compensation.Text = MenuManager.Localization("天梯补偿") + $"{MatchScores.ConsolationShare * 100:0}%";
    }

    static string FormatSigned(int number) => number > 0 ? "+" + Numbers.Format(number) : Numbers.Format(number);

    /// <summary>
    /// Returns the player's ladder score before the match, or nothing if the server hasn't sent the scores. New players
    /// have the score with which everybody starts.
    /// </summary>
    static string GetLadderScore(string userId) => GameLobby.Instance.MatchEntry.LadderScores is { } scores
        ? scores.GetValueOrDefault(userId, TapLeaderboard.FirstScore).ToString(CultureInfo.InvariantCulture) : "";
}
