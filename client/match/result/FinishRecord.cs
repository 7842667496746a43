using System.Globalization;
using Velmora.Client.History;

namespace Velmora.Client.Match;

/// <summary>
/// The results of an earlier match, read from its database row. Another player's client wrote that row, so whatever
/// can't be read is left out.
/// </summary>
public sealed partial class FinishView
{
    /// <summary>Whether this is another player's history. The viewer can't open the players in it.</summary>
    bool isForeign;

    bool isRecord;

    /// <param name="userId">the player whose history contains the match</param>
    /// <param name="record">that player's own row about the match</param>
    /// <returns>false if there is nothing to show, and the view stays closed</returns>
    public bool Show(string userId, Row record, Row finished)
    {
        var (own, match) = (record.As<MatchHistoryEntry>(), finished.As<MatchHistoryDetails>());
        var (teamA, teamB) = (PlayerInfo.Split(match.TeamA), PlayerInfo.Split(match.TeamB));
        int seconds = match.gameDuration, winner = match.winTeam;
        if (seconds <= 0 || teamA.Count + teamB.Count == 0) return false;
        bool isTeamB = own.teamId == 1;
        string[] kills = match.totalScore.Split('/');
        ResultLine[] a = [.. teamA.Select(player => LineOf(player, !isTeamB, winner == 0))],
            b = [.. teamB.Select(player => LineOf(player, isTeamB, winner == 1))];
        string mode = MatchRows.GetGameMode(own.type);
        string time = DateTimeUtil.Local(finished.UpdatedAt).ToString("yyyy/MM/dd HH:mm", CultureInfo.InvariantCulture);
        var sheet = new ResultSheet(own.isWin, Kills(0), Kills(1),
            $"{mode}  {DateTimeUtil.FormatTimeForSeconds(seconds)}", time, a, b);
        if (!isRecord) Settle();
        isForeign = userId != UserManager.Instance.ObjectId;
        // Old rows only have the data of the first page.
        dataviewBtn.Visible = overviewBtn.Visible = teamA is not [.., { userId: "" }];
        ShowPage(isData: false);
        ShowPage(FinishAction.None);
        Show(isTeamB ? sheet with { KillsLeft = sheet.KillsRight, KillsRight = sheet.KillsLeft, Left = b, Right = a }
            : sheet);
        return true;

        string Kills(int team) =>
            int.TryParse(kills.ElementAtOrDefault(team), NumberStyles.None, CultureInfo.InvariantCulture, out int count)
                ? Numbers.Format(count) : "0";
        ResultLine LineOf(PlayerInfo player, bool isTeamMate, bool isWinner) =>
            new(player, player.userId != "" && player.userId == userId, isTeamMate, isWinner)
        {
            IsStranger = player.userId is not ("" or Sim.LobbySystem.BotUserId) && player.userId != userId
                && !IsFriend(player.userId)
        };
    }

    /// <summary>Leaves only one button, which returns to the list.</summary>
    void Settle()
    {
        isRecord = true;
        backRoomBtn.Visible = continueBtn.Visible = accusationBtnBtn.Visible = false;
        (backLobbyBtn.Position.X, backLobbyBtn.Text) = (0, MenuManager.Localization("返回"));
        backLobbyBtn.Clicked += Close;
        addFriendSwitch.Position = accusationBtnBtn.Position;
        Widgets.Find<Widget>("match").Look = "scene/menu";          // there is no garden behind it here
        gameTimeTxt.Style = timeTxt.Style with { Size = 24 };
    }
}
