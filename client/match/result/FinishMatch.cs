using System.Globalization;
using Velmora.Client.Social;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The results of the match that has just ended, and what the player can do next.</summary>
public sealed partial class FinishView
{
    /// <summary>
    /// A victory counts as a good moment to ask for a review if the player has played more matches than this, and had
    /// the best rating, above <see cref="HighScore"/>.
    /// </summary>
    const int MatchesBeforeReview = 5, HighScore = 12;

    [Id] readonly Node cashview = null!;                        // the page with the stakes of a ladder match
    MatchEnd? end;

    /// <summary>Leaves the match. The argument is true to return to the friends with whom the player came.</summary>
    public Action<bool> Leave { get; set; } = static _ => { };

    /// <summary>Opens the results. If the match hasn't ended, the current scores are shown.</summary>
    public override void Open()
    {
        bool isFilled = end != null || rows[0].Line != null;
        if (isFilled || MatchSimulation.Verified is not { } frame)
        {
            base.Open();
            return;
        }
        var scores = MatchScores.Of(frame, winTeam: -1, GameManager.GetLocalPlayer());
        Show(new MatchEnd(scores, isWatching: true, App.Preferences));
    }

    public void Show(MatchEnd end)
    {
        SetEnd(end);
        var scores = end.Scores;
        var mode = MatchMode.Of(scores.Mode);
        cashview.Visible = false;
        ArrangeButtons(mode.HasTeamRoom && !end.IsWatching ? [backLobbyBtn, backRoomBtn] : [backLobbyBtn]);
        var sheet = CreateSheet(end);
        accusationBtnBtn.Visible = mode.Opponents == Opponents.Strangers && !end.IsWatching;
        if (!accusationBtnBtn.Visible) addFriendSwitch.Position = accusationBtnBtn.Position;
        overviewBtn.Visible = dataviewBtn.Visible = true;
        Show(sheet);
        if (end.IsWatching || !scores.IsWin || UserManager.Instance.totalField <= MatchesBeforeReview) return;
        if (scores.GetLocalScoreRanking() == 1 && scores.GetLocalScore() > HighScore)
            ReviewPrompt.Store.CountPositiveEvent();
    }

    void SetEnd(MatchEnd end)
    {
        if (this.end == null)
        {
            backLobbyBtn.Clicked += () => Leave(false);
            backRoomBtn.Clicked += () => Leave(true);
        }
        this.end = end;
    }

    /// <summary>
    /// Places these buttons in the middle of the lower edge and hides all others. The last button is highlighted, and
    /// Esc presses it, because most players choose this one. If the player came with friends, the last button returns
    /// to them.
    /// </summary>
    void ArrangeButtons(params Widget[] visibleButtons)
    {
        const float step = 400;
        foreach (var button in (Widget[])[backLobbyBtn, backRoomBtn, continueBtn])
            button.Visible = visibleButtons.Contains(button);
        for (int i = 0; i < visibleButtons.Length; i++)
            visibleButtons[i].Position.X = step * (i - (visibleButtons.Length - 1) / 2f);
        var lastButton = visibleButtons[^1];
        lastButton.Look = continueBtn.Look;
        lastButton.Style = continueBtn.Style;
        CloseButton = lastButton;
    }

    static ResultSheet CreateSheet(MatchEnd end)
    {
        var scores = end.Scores;
        int ownTeam = scores.LocalHero?.Team ?? 0;
        var lines = scores.Heroes.ToLookup(hero => hero.Team == ownTeam, LineOf);
        // Replays don't store when the match was played.
        string startTime = MatchSimulation.Mode == RunMode.Replay ? ""
            : end.StartTime.ToString("yyyy/MM/dd HH:mm:ss", CultureInfo.InvariantCulture);
        return new(scores.IsWin, Numbers.Format(scores.Kills[ownTeam]), Numbers.Format(scores.Kills[1 - ownTeam]),
            startTime, DateTimeUtil.FormatTimeForSeconds(scores.Seconds), [.. lines[true]], [.. lines[false]]);

        ResultLine LineOf(HeroResult hero)
        {
            bool isLocal = hero == scores.LocalHero;
            bool isOtherPlayer = !isLocal && hero.UserId != LobbySystem.BotUserId;
            return new(scores.GetPlayerInfo(hero), isLocal, hero.Team == ownTeam, hero.Team == scores.WinTeam)
            {
                Look = HeroLooks.FindDrawing(hero.Worn) ?? "",
                IsStranger = !end.IsWatching && isOtherPlayer && !IsFriend(hero.UserId),
                IsReportable = !isLocal,
                Tickets = scores.Mode == MatchModeType.LadderMatching ? scores.GetTickets(hero) : null,
            };
        }
    }

    // ---- stakes of a ladder match

    public void ShowStakes(MatchEnd end, Action onContinue)
    {
        SetEnd(end);
        var scores = end.Scores;
        ShowHead(CreateSheet(end));
        continueBtn.Clicked += onContinue;
        ArrangeButtons(continueBtn);
        cashview.Visible = true;
        Node[] hiddenNodes = [finishContent, star, overviewBtn, dataviewBtn, accusationBtnBtn, addFriendSwitch];
        foreach (var node in hiddenNodes) node.Visible = false;
        int ownTeam = scores.LocalHero?.Team ?? 0;
        for (int side = 0; side < 2; side++)
        {
            var team = scores.GetTeam(side == 0 ? ownTeam : 1 - ownTeam).ToArray();
            for (int i = 0; i < TeamSize; i++)
                CashFinishItem.Show(cashview.Children[side * TeamSize + i], scores, team.ElementAtOrDefault(i));
        }
        base.Open();
    }

    // ---- reports

    /// <summary>Opens the dialog that reports a player.</summary>
    void ShowAccusationView(ResultLine line)
    {
        if (end == null) return;
        var dialog = GetOrCreate<AccusationView>(Scene);
        string name = PlayerText.ToSingleLine(line.Player.userName);
        dialog.Show($"{MenuManager.Localization("举报")}{LocalizationUtil.Colon}{name}", () =>
        {
            end.ReportPlayer(line.Player.userId, [.. dialog.indexs], dialog.Explanation);
            dialog.Close();
            ReplaceLine(line, line with { IsReportable = false });
        });
    }
}
