using Velmora.Client.Match;
using Velmora.Screen.Drawing;

namespace Velmora.Client.History;

/// <summary>
/// The latest matches of a player. A tap opens the details. Players can hide their matches from other players.
/// </summary>
public sealed class PlayerRecordView() : Panel("history", opens: static sounds => sounds.PlayCommonButtonClick())
{
    const int MaxMatches = 50;
    const string WinColour = "#FFCF4A", LossColour = "#6A6078", WinTextColour = "#FFE27A", LossTextColour = "#C8C0D8";

    [Id("parent")] readonly ScrollList list = null!;
    [Id] readonly Node toggles = null!, emptyContent = null!, hideRecord = null!;
    [Id] readonly Widget toggle0 = null!, hideRecordToggle = null!;
    List<Row> records = [];

    /// <summary>
    /// The player whose matches are shown, and the player that <see cref="Show(string)"/> has requested; "" for the
    /// signed-in player.
    /// </summary>
    string userId = "", requestedUserId = "";
    int loadCount;

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>Opens the first page of the profile. If it is null, the tabs are hidden.</summary>
    public Action? OpenHomePage
    {
        get;
        set
        {
            field = value;
            toggles.Visible = value != null;
        }
    }

    protected override void OnCreate()
    {
        list.Bind = (row, i) => Show(row, records[i]);
        list.OnTapAsync(i => ShowDetail(records[i]));
        list.OnTapAsync(i => ShowDetail(records[i]), "detailBtn");
        toggle0.Clicked += () => OpenHomePage?.Invoke();
        OpenHomePage = null;
        var hideSwitch = new AccountSwitch("isHidden", static () => Player.hideRecord,
            static isOn => Store.SetUserCustomPermissions(isOn));
        hideRecordToggle.Attach(hideSwitch);
    }

    /// <summary>Opens the matches of this player.</summary>
    public void Show(string userId)
    {
        requestedUserId = userId;
        if (IsOpen) OnShow();
        else Open();
    }

    protected override void OnShow()
    {
        string player = requestedUserId != "" ? requestedUserId : Player.ObjectId;
        hideRecordToggle.Visible = player == Player.ObjectId;
        if (player != userId) _ = Cloud.RunAndLogErrors(() => Load(player));
    }

    protected override void OnHide() => requestedUserId = "";

    /// <summary>
    /// Loads the matches of a player. If the page shows another player when the response arrives, ignores the response.
    /// Without a response, the page loads the matches again when it is next opened.
    /// </summary>
    async Task Load(string player)
    {
        loadCount++;
        int loadNumber = loadCount;
        userId = player;
        Fill([]);
        bool isHidden = false;
        if (player != Player.ObjectId)
        {
            var permissions = await Store.GetUserCustomPermissions(player);
            isHidden = permissions is { hideRecord: true };
        }
        List<Row>? matches = [];
        if (!isHidden)
            matches = await LoadingOverlay.Load(Node, () => Store.GetCompetitionRecord(player, MaxMatches, 0));
        if (loadNumber != loadCount || IsDestroyed) return;
        if (matches == null)
        {
            userId = "";
            return;
        }
        Fill(matches);
        hideRecord.Visible = isHidden;
        emptyContent.Visible = !isHidden && matches.Count == 0;
    }

    void Fill(List<Row> matches)
    {
        records = matches;
        list.Count = matches.Count;
        list.Offset = 0;
        hideRecord.Visible = false;
        emptyContent.Visible = false;
        list.Refresh();
    }

    static void Show(Node row, Row record)
    {
        var match = record.As<MatchHistoryEntry>();
        bool isWin = match.isWin;
        row.Find<Widget>("heroIconImg").ShowHero(match.heroGuid);
        row.Find<Widget>("side").Look = "fill/" + (isWin ? WinColour : LossColour);
        row.Find("mvpWin").Visible = match.isMvp && isWin;
        row.Find("mvpFail").Visible = match.isMvp && !isWin;
        string outcome = isWin ? "胜利" : "失败";
        var result = row.Find<Widget>("win");
        result.Text = MenuManager.Localization(match.isFinish ? outcome : "未计入");
        result.Style = result.Style with { Colour = Colours.Parse(isWin ? WinTextColour : LossTextColour) };
        row.Find<Widget>("gameModeTxt").Text = MatchRows.GetGameMode(match.type);
        row.Find<Widget>("kdaTxt").Text = PlayerText.ToSingleLine(match.kda.Replace("/", " / "));
        row.Find<Widget>("dateTxt").Text =
            DateTimeUtil.FormatDayAndClock(DateTimeUtil.ToLocalTime(record.UpdatedAt), DateTimeUtil.GetLocalTime());
        row.ShowEquipment(match.equipmentId);
        row.Find("detailBtn").Visible = match.isFinish;
    }

    async Task ShowDetail(Row record)
    {
        string player = userId;
        string id = record.As<MatchHistoryEntry>().competitionInfoId;
        var match = await LoadingOverlay.ShowWhile(Node, Store.GetCompetitionInfo(id));
        if (IsDestroyed || !IsOpen) return;
        bool isShown = match != null && GetClosed<FinishView>().Show(player, record, match);
        if (!isShown) ShowToast("暂无详细信息");
    }
}
