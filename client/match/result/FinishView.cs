using Velmora.Client.Social;

namespace Velmora.Client.Match;

/// <summary>
/// The results of a match, player by player, on two pages. <see cref="Show(ResultSheet)"/> fills them, both for the
/// match that has just ended and for earlier matches.
/// </summary>
public sealed partial class FinishView()
    : Panel("result", "FinishView", opens: static _ => { }, closes: static sounds => sounds.PlayBackReturnSound())
{
    const int TeamSize = 3;

    /// <summary>
    /// Seconds that the best player's hero takes to appear, and seconds before it begins to appear.
    /// </summary>
    const float StarEntranceTime = .3f;

    [Id("overview")] readonly Node finishContent = null!;       // the page with kills and equipment
    [Id("dataview")] readonly Node finishDataContent = null!;   // the page with numbers such as damage
    [Id] readonly Widget overviewBtn = null!, dataviewBtn = null!;
    [Id] readonly Widget accusationBtnBtn = null!;              // shows a report button in each row
    [Id] readonly Widget addFriendSwitch = null!;               // shows a friend request button in each row
    [Id] readonly Widget win = null!, lost = null!;             // the titles
    [Id] readonly Node evening = null!, dusk = null!;           // the backgrounds after a victory and a defeat
    [Id] readonly Widget timeTxt = null!, gameTimeTxt = null!, totalKillBlue = null!, totalKillRed = null!;
    [Id] readonly Widget backLobbyBtn = null!, backRoomBtn = null!, continueBtn = null!;
    [Id] readonly Node star = null!;                            // the best player of the winning team
    [Id] readonly Widget starCat = null!, starName = null!;
    PuppetNode bestHero = null!;
    FinishRow[] rows = [];                                      // the rows of both pages
    FinishAction action;                                        // the buttons that the rows show

    protected override void OnCreate()
    {
        CloseButton ??= backLobbyBtn;
        bestHero = PuppetNode.Replace(starCat, App.PuppetFiles.Get("puppets/cat"));
        rows = [.. finishContent.Children.Select(static row => new FinishItem(row)),
            .. finishDataContent.Children.Select(static row => new FinishDataItem(row))];
        foreach (var row in rows) row.OnTap(ShowCard, AddFriend, ShowAccusationView);
        overviewBtn.Clicked += ShowOverview;
        dataviewBtn.Clicked += ShowDataview;
        accusationBtnBtn.Clicked += () => ToggleAction(FinishAction.Report);
        addFriendSwitch.Clicked += () => ToggleAction(FinishAction.AddFriend);
    }

    public void Show(ResultSheet sheet)
    {
        ShowHead(sheet);
        ShowPage(isData: false);
        // Each page has three rows for the left team, then three for the right team.
        for (int i = 0; i < rows.Length; i++)
        {
            var team = i / TeamSize % 2 == 0 ? sheet.Left : sheet.Right;
            rows[i].SetInfo(team.ElementAtOrDefault(i % TeamSize));
        }
        ShowFriendSwitch();
        ShowStar(sheet.Left.Concat(sheet.Right).FirstOrDefault(static line => line.Player.isMvp && line.IsWinner));
        Open();
    }

    /// <summary>Shows the best player of the winning team.</summary>
    void ShowStar(ResultLine? line)
    {
        star.Visible = line != null && FinishRow.GetLook(line) != "";
        if (!star.Visible) return;
        bestHero.ClipPlayer.Puppet = App.PuppetFiles.Get("puppets/" + FinishRow.GetLook(line!));
        bestHero.ClipPlayer.Play("cheers", loops: true);
        starName.Text = PlayerText.ToSingleLine(line!.Player.userName);
        if (IsOpen) return;
        App.Tweens.Appear(star, StarEntranceTime, delay: StarEntranceTime);
    }

    /// <summary>Hides the button if there is nobody to add as a friend.</summary>
    void ShowFriendSwitch() =>
        addFriendSwitch.Visible = Array.Exists(rows, static row => row.Line is { IsStranger: true });

    void ShowHead(ResultSheet sheet)
    {
        (win.Visible, lost.Visible) = (sheet.IsWin, !sheet.IsWin);
        (evening.Visible, dusk.Visible) = (sheet.IsWin, !sheet.IsWin);
        (totalKillBlue.Text, totalKillRed.Text) = (sheet.KillsLeft, sheet.KillsRight);
        (timeTxt.Text, gameTimeTxt.Text) = (sheet.UpperText, sheet.LowerText);
    }

    // ---- pages, and the right end of the rows

    /// <summary>Shows the page with kills and equipment.</summary>
    public void ShowOverview() => ShowPage(isData: false);

    /// <summary>Shows the page with numbers such as damage.</summary>
    public void ShowDataview() => ShowPage(isData: true);

    void ShowPage(bool isData)
    {
        (finishContent.Visible, finishDataContent.Visible) = (!isData, isData);
        App.Screens.ApplyLook(overviewBtn, isData ? "btn_blue" : "btn_gold_selected");
        App.Screens.ApplyLook(dataviewBtn, isData ? "btn_gold_selected" : "btn_blue");
    }

    /// <summary>
    /// Shows the buttons for an action in all rows, or the scores if these buttons are already shown.
    /// </summary>
    void ToggleAction(FinishAction newAction) => ShowAction(action == newAction ? FinishAction.None : newAction);

    void ShowAction(FinishAction newAction)
    {
        action = newAction;
        foreach (var row in rows) row.Show(action);
    }

    // ---- actions for a player

    void ShowCard(ResultLine line)
    {
        if (isOtherPlayersHistory || line.Player.userId is "" or Sim.LobbySystem.BotUserId) return;
        GetOrCreate<PlayerDetails>(Scene).ShowCard(line.Player.userId, "", line.Player.userName, PlaceOf(line),
            level: isRecord ? null : 0);
    }

    Vector2 PlaceOf(ResultLine line)
    {
        var visibleRow = rows.First(row => row.Line == line && row.Widgets.IsShown);
        return visibleRow.Widgets.Bounds.Middle;
    }

    void AddFriend(ResultLine line)
    {
        const string sentText = "已发送好友申请";
        if (line.Player.userId is "" or Sim.LobbySystem.BotUserId) ShowToast(sentText);
        else TapFriendsAPI.Instance.AddFriend(line.Player.userId, () => ShowToast(sentText));
        ReplaceLine(line, line with { IsStranger = false });
        ShowFriendSwitch();
        if (!addFriendSwitch.Visible) ShowAction(FinishAction.None);
    }

    /// <summary>Changes the player's row on both pages.</summary>
    void ReplaceLine(ResultLine line, ResultLine newLine)
    {
        foreach (var row in rows)
            if (row.Line == line) row.SetInfo(newLine);
    }

    /// <summary>Returns whether the ID belongs to the local player or to one of their friends.</summary>
    public static bool IsFriend(string userId) =>
        userId == UserManager.Instance.ObjectId
            || userId.Length > 0 && UserManager.Instance.friendInfos.Exists(friend => friend.User.Id == userId);
}
