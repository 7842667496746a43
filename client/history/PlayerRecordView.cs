using Velmora.Client.Match;
using Velmora.Screen.Drawing;

namespace Velmora.Client.History;

/// <summary>
/// The latest matches of a player. A tap opens the details. Players can hide their own matches from others.
/// </summary>
public sealed class PlayerRecordView() : Panel("history", opens: static sounds => sounds.PlayCommonButtonClick())
{
    const int MaxMatches = 50;
    const string Won = "#FFCF4A", Lost = "#6A6078", WonWord = "#FFE27A", LostWord = "#C8C0D8";

    [Id("parent")] readonly ScrollList list = null!;
    [Id] readonly Node toggles = null!, emptyContent = null!, hideRecord = null!;
    [Id] readonly Widget toggle0 = null!, hideRecordToggle = null!;
    List<Row> records = [];

    /// <summary>
    /// The player whose matches are shown, and the one who was requested; "" for the signed-in player.
    /// </summary>
    string userId = "", wanted = "";
    int loads;

    static UserManager CurrentUser => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>Opens the first page of the profile. Without it there are no tabs.</summary>
    public Action? HomePage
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
        toggle0.Clicked += () => HomePage?.Invoke();
        HomePage = null;
        hideRecordToggle.Attach(new AccountSwitch("isHidden", static () => CurrentUser.hideRecord,
            static isOn => Store.SetUserCustomPermissions(isOn)));
    }

    /// <summary>Opens the matches of this player.</summary>
    public void Show(string userId)
    {
        wanted = userId;
        if (IsOpen) OnShow();
        else Open();
    }

    protected override void OnShow()
    {
        string player = wanted != "" ? wanted : CurrentUser.ObjectId;
        hideRecordToggle.Visible = player == CurrentUser.ObjectId;
        if (player != userId) _ = Cloud.RunAndLogErrors(() => Load(player));
    }

    protected override void OnHide() => wanted = "";

    /// <summary>
    /// Loads the matches of a player. The answer is ignored if another player has been requested
    /// since. If there is none, the next opening tries again.
    /// </summary>
    async Task Load(string player)
    {
        int load = ++loads;
        userId = player;
        Fill([]);
        bool isHidden = player != CurrentUser.ObjectId
            && await Store.GetUserCustomPermissions(player) is { } permissions
            && permissions.hideRecord;
        var found = isHidden ? [] : await LoadingOverlay.Load(Node,
            () => Store.GetCompetitionRecord(player, MaxMatches, 0));
        if (load != loads || IsDestroyed) return;
        if (found == null) userId = "";
        else
        {
            Fill(found);
            (hideRecord.Visible, emptyContent.Visible) = (isHidden, !isHidden && found.Count == 0);
        }
    }

    void Fill(List<Row> matches)
    {
        records = matches;
        (list.Count, list.Offset) = (matches.Count, 0);
        (hideRecord.Visible, emptyContent.Visible) = (false, false);
        list.Refresh();
    }

    static void Show(Node row, Row record)
    {
        var match = record.As<MatchHistoryEntry>();
        bool isWin = match.isWin, isMvp = match.isMvp;
        row.Find<Widget>("heroIconImg").ShowHero(match.heroGuid);
        row.Find<Widget>("side").Look = "fill/" + (isWin ? Won : Lost);
        (row.Find("mvpWin").Visible, row.Find("mvpFail").Visible) = (isMvp && isWin, isMvp && !isWin);
        var result = row.Find<Widget>("win");
        result.Text = MenuManager.Localization(!match.isFinish ? "未计入" : isWin ? "胜利" : "失败");
        result.Style = result.Style with { Colour = Colours.Parse(isWin ? WonWord : LostWord) };
        row.Find<Widget>("gameModeTxt").Text = MatchRows.GetGameMode(match.type);
        row.Find<Widget>("kdaTxt").Text = PlayerText.ToSingleLine(match.kda.Replace("/", " / "));
        row.Find<Widget>("dateTxt").Text = DateTimeUtil.DayAndClock(DateTimeUtil.Local(record.UpdatedAt),
            DateTimeUtil.GetLocalTime());
        row.ShowEquipment(match.equipmentId);
        row.Find("detailBtn").Visible = match.isFinish;
    }

    async Task ShowDetail(Row record)
    {
        string player = userId;
        var match = await LoadingOverlay.ShowWhile(Node,
            Store.GetCompetitionInfo(record.As<MatchHistoryEntry>().competitionInfoId));
        if (!IsDestroyed && IsOpen && (match == null || !GetClosed<FinishView>().Show(player, record, match)))
            ShowToast("暂无详细信息");
    }
}
