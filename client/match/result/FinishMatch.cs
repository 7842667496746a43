using System.Globalization;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The numbers of the match that has just ended.</summary>
public sealed partial class FinishView
{
    bool isFilled;

    /// <summary>Whoever opens it by itself sees how things stand.</summary>
    public override void Open()
    {
        if (isFilled || MatchSimulation.Verified is not { } frame) base.Open();
        else Show(MatchScores.Of(frame, winTeam: -1, GameManager.GetLocalPlayer()), DateTime.Now);
    }

    /// <param name="begun">when play began</param>
    public void Show(MatchScores scores, DateTime begun)
    {
        isFilled = true;
        bool hasRoom = scores.Mode is MatchModeType.Matching or MatchModeType.Qualifying;
        backRoomBtn.Visible = hasRoom;
        if (!hasRoom) backLobbyBtn.At.X = 0;
        continueBtn.Visible = false;
        Show(SheetOf(scores, begun));
    }

    static ResultSheet SheetOf(MatchScores scores, DateTime begun)
    {
        int own = scores.Own?.Team ?? 0;
        var lines = scores.Heroes.ToLookup(hero => hero.Team == own, hero => new ResultLine(scores.GetPlayerInfo(hero), hero == scores.Own, hero.Team == own, hero.Team == scores.WinTeam)
        {
            Look = hero.Look, IsStranger = hero.UserId != LobbySystem.BotUserId && !IsFriend(hero.UserId), IsReportable = hero != scores.Own
        });
        return new(scores.IsWin, Numbers.Of(scores.Kills[own]), Numbers.Of(scores.Kills[1 - own]), begun.ToString("yyyy/MM/dd HH:mm:ss", CultureInfo.InvariantCulture),
            DateTimeUtil.FormatTimeForSeconds(scores.Seconds), [.. lines[true]], [.. lines[false]]);
    }
}
