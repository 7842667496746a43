using System.Globalization;
using Velmora.Client.History;

namespace Velmora.Client.Match;

/// <summary>
/// The results of an earlier match, read from its database row. Another player's client may have written the row, so
/// invalid values are left out.
/// </summary>
public sealed partial class FinishView
{
    /// <summary>
    /// Whether the match is from another player's history. If so, the viewer can't open the cards of its players.
    /// </summary>
    bool isOtherPlayersHistory;

    /// <summary>Whether the view shows an earlier match, and not the one that has just ended.</summary>
    bool isRecord;

    /// <param name="userId">the player whose history contains the match</param>
    /// <param name="record">that player's own row about the match</param>
    /// <param name="resultRow">the row with the results of all players</param>
    /// <returns>false if there is nothing to show, and the view stays closed</returns>
    public bool Show(string userId, Row record, Row resultRow)
    {
        var entry = record.As<MatchHistoryEntry>();
        var match = resultRow.As<MatchHistoryDetails>();
        var teamA = PlayerInfo.Split(match.TeamA);
        var teamB = PlayerInfo.Split(match.TeamB);
        if (match.gameDuration <= 0 || teamA.Count + teamB.Count == 0) return false;
        bool isTeamB = entry.teamId == 1;
        string[] kills = match.totalScore.Split('/');
        ResultLine[] linesA = [.. teamA.Select(player => LineOf(player, !isTeamB, match.winTeam == 0))];
        ResultLine[] linesB = [.. teamB.Select(player => LineOf(player, isTeamB, match.winTeam == 1))];
        string mode = MatchRows.GetGameMode(entry.type);
        string duration = DateTimeUtil.FormatTimeForSeconds(match.gameDuration);
        string time = DateTimeUtil.ToLocalTime(resultRow.UpdatedAt).ToString("yyyy/MM/dd HH:mm",
            CultureInfo.InvariantCulture);
        int leftTeam = isTeamB ? 1 : 0;
        var (leftLines, rightLines) = isTeamB ? (linesB, linesA) : (linesA, linesB);
        var sheet = new ResultSheet(entry.isWin, Kills(leftTeam), Kills(1 - leftTeam), $"{mode}  {duration}", time,
            leftLines, rightLines);
        if (!isRecord) ShowOnlyBackButton();
        isRecord = true;
        isOtherPlayersHistory = userId != UserManager.Instance.ObjectId;
        // Old rows have no player IDs, and only the data for the first page.
        bool isOldRow = teamA is [.., { userId: "" }];
        dataviewBtn.Visible = overviewBtn.Visible = !isOldRow;
        ShowPage(isData: false);
        ShowAction(FinishAction.None);
        Show(sheet);
        return true;

        string Kills(int team) =>
            int.TryParse(kills.ElementAtOrDefault(team), NumberStyles.None, CultureInfo.InvariantCulture, out int count)
                ? Numbers.Format(count) : "0";

        ResultLine LineOf(PlayerInfo player, bool isTeamMate, bool isWinner)
        {
            bool isOwn = player.userId != "" && player.userId == userId;
            bool isOtherPlayer = player.userId is not ("" or Sim.LobbySystem.BotUserId) && player.userId != userId;
            return new(player, isOwn, isTeamMate, isWinner) { IsStranger = isOtherPlayer && !IsFriend(player.userId) };
        }
    }

    /// <summary>Hides all buttons except the one that returns to the list of matches.</summary>
    void ShowOnlyBackButton()
    {
        backRoomBtn.Visible = continueBtn.Visible = accusationBtnBtn.Visible = false;
        backLobbyBtn.Position.X = 0;
        backLobbyBtn.Text = MenuManager.Localization("返回");
        backLobbyBtn.Clicked += Close;
        addFriendSwitch.Position = accusationBtnBtn.Position;
        Widgets.Find<Widget>("match").Look = "scene/menu";          // no match is visible behind the results
        gameTimeTxt.Style = timeTxt.Style with { Size = 24 };
    }
}
