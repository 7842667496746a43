using System.Globalization;
using Velmora.Client.Social;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The results of the match that has just ended, and what the player can do next.</summary>
public sealed partial class FinishView
{
    const int MatchesBeforeOpinion = 5, Triumph = 12;

    [Id] readonly Node cashview = null!;
    MatchEnd? end;

    /// <summary>Leaves the match. The argument is true to return to the friends with whom the player came.</summary>
    public Action<bool> Leave { get; set; } = static _ => { };

    /// <summary>When it is opened without a result, shows the current state of the match.</summary>
    public override void Open()
    {
        if (end != null || rows[0].Line != null || MatchSimulation.Verified is not { } frame) base.Open();
        else Show(new MatchEnd(MatchScores.Of(frame, winTeam: -1, GameManager.GetLocalPlayer()), isWatching: true,
            App.Preferences));
    }

    public void Show(MatchEnd end)
    {
        var scores = Begin(end);
        var mode = MatchMode.Of(scores.Mode);
        cashview.Visible = false;
        Arrange(mode.HasTeamRoom && !end.IsWatching ? [backLobbyBtn, backRoomBtn] : [backLobbyBtn]);
        var sheet = SheetOf(end);
        accusationBtnBtn.Visible = mode.Opponents == Opponents.Strangers && !end.IsWatching;
        if (!accusationBtnBtn.Visible) addFriendSwitch.Position = accusationBtnBtn.Position;
        overviewBtn.Visible = dataviewBtn.Visible = true;
        Show(sheet);
        if (!end.IsWatching && scores.IsWin && UserManager.Instance.totalField > MatchesBeforeOpinion
            && scores.GetLocalScoreRanking() == 1 && scores.GetLocalScore() > Triumph)
            ReviewPrompt.Store.CountPositiveEvent();
    }

    MatchScores Begin(MatchEnd end)
    {
        if (this.end == null)
        {
            backLobbyBtn.Clicked += () => Leave(false);
            backRoomBtn.Clicked += () => Leave(true);
        }
        this.end = end;
        return end.Scores;
    }

    /// <summary>
    /// Places buttons in the middle of the lower edge and hides the others. The last one is highlighted and means Esc,
    /// because most players take it. It never parts friends.
    /// </summary>
    void Arrange(params Widget[] shown)
    {
        const float step = 400;
        foreach (var button in (Widget[])[backLobbyBtn, backRoomBtn, continueBtn])
            button.Visible = shown.Contains(button);
        for (int i = 0; i < shown.Length; i++) shown[i].Position.X = step * (i - (shown.Length - 1) / 2f);
        (shown[^1].Look, shown[^1].Style) = (continueBtn.Look, continueBtn.Style);
        CloseButton = shown[^1];
    }

    static ResultSheet SheetOf(MatchEnd end)
    {
        var scores = end.Scores;
        int own = scores.LocalHero?.Team ?? 0;
        var lines = scores.Heroes.ToLookup(hero => hero.Team == own,
            hero => new ResultLine(scores.GetPlayerInfo(hero), hero == scores.LocalHero, hero.Team == own,
                hero.Team == scores.WinTeam)
        {
            Look = HeroLooks.FindDrawing(hero.Worn) ?? "",
            IsStranger = !end.IsWatching && hero != scores.LocalHero && hero.UserId != LobbySystem.BotUserId
                && !IsFriend(hero.UserId),
            IsReportable = hero != scores.LocalHero,
            Cash = scores.Mode == MatchModeType.LadderMatching ? scores.GetTickets(hero) : null
        });
        // Replays don't store when the match was played.
        string begun = MatchSimulation.Mode == RunMode.Replay ? ""
            : end.StartTime.ToString("yyyy/MM/dd HH:mm:ss", CultureInfo.InvariantCulture);
        return new(scores.IsWin, Numbers.Format(scores.Kills[own]), Numbers.Format(scores.Kills[1 - own]), begun,
            DateTimeUtil.FormatTimeForSeconds(scores.Seconds), [.. lines[true]], [.. lines[false]]);
    }

    // ---- stakes of a ladder match

    public void ShowStakes(MatchEnd end, Action next)
    {
        var scores = Begin(end);
        ShowHead(SheetOf(end));
        continueBtn.Clicked += next;
        Arrange(continueBtn);
        cashview.Visible = true;
        foreach (var other in (Node[])[finishContent, star, overviewBtn, dataviewBtn, accusationBtnBtn,
            addFriendSwitch]) other.Visible = false;
        int own = scores.LocalHero?.Team ?? 0;
        for (int side = 0; side < 2; side++)
        {
            var team = scores.Team(side == 0 ? own : 1 - own).ToArray();
            for (int i = 0; i < Side; i++) CashFinishItem.Show(cashview.Children[side * Side + i], scores,
                i < team.Length ? team[i] : null);
        }
        base.Open();
    }

    // ---- reports

    void ShowAccusationView(ResultLine line)
    {
        if (end == null) return;
        var dialog = GetOrCreate<AccusationView>(Scene);
        dialog.Show($"{MenuManager.Localization("举报")}{LocalizationUtil.Colon}{PlayerText.ToSingleLine(line.Player.userName)}", () =>
        {
            end.ReportPlayer(line.Player.userId, [.. dialog.indexs], dialog.Explanation);
            dialog.Close();
            Change(line, line with { IsReportable = false });
        });
    }
}
