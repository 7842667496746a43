using System.Reflection;

namespace Velmora.Client.Match;

/// <summary>
/// The kind of buttons at the right end of the result rows. With None, the rows show the scores instead.
/// </summary>
public enum FinishAction { None, AddFriend, Report }

/// <summary>A player's row in the results of a match.</summary>
public abstract class FinishRow
{
    const string Blue = "fill/#3C93FF", Red = "fill/#FF5A48";

    readonly Widget face, name, side, level, scoreTxt, addFriendBtn;
    readonly Widget accusationBtn;                              // reports the player
    readonly Node ownerBg;                                      // marks the row of the player whose results are shown
    readonly Node mvpWin, mvpFail;                              // medals of the best player of each team
    readonly Node cashObj;                                      // the tickets that a ladder match has brought
    readonly Widget cashTxt;
    FinishAction action;                                        // the buttons that are shown

    protected FinishRow(Node widgets, string face, string name)
    {
        Widgets = widgets;
        this.face = widgets.Find<Widget>(face);
        this.name = widgets.Find<Widget>(name);
        side = widgets.Find<Widget>("side");
        level = widgets.Find<Widget>("level");
        scoreTxt = widgets.Find<Widget>("scoreTxt");
        cashTxt = widgets.Find<Widget>("cashTxt");
        addFriendBtn = widgets.Find<Widget>("addFriendBtn");
        accusationBtn = widgets.Find<Widget>("accusationBtn");
        ownerBg = widgets.Find("ownerBg");
        mvpWin = widgets.Find("mvpWin");
        mvpFail = widgets.Find("mvpFail");
        cashObj = widgets.Find("cashObj");
    }

    public Node Widgets { get; }
    public ResultLine? Line { get; private set; }

    /// <summary>Sets the actions for taps on the portrait and on the buttons at the end.</summary>
    public void OnTap(Action<ResultLine> showCard, Action<ResultLine> addFriend, Action<ResultLine> report)
    {
        face.Clicked += () => showCard(Line!);
        addFriendBtn.Clicked += () => addFriend(Line!);
        accusationBtn.Clicked += () => report(Line!);
    }

    /// <param name="line">null if the row isn't used</param>
    public virtual void SetInfo(ResultLine? line)
    {
        Line = line;
        Widgets.Visible = line != null;
        if (line == null) return;
        var player = line.Player;
        string look = GetLook(line);
        face.Look = look == "" ? "" : "bust/" + look;
        name.Text = FormatName(player.userName, line.IsOwn, line.IsTeamMate);
        side.Look = GetTeamLook(line.IsTeamMate);
        level.Text = Numbers.Format(player.level);
        scoreTxt.Text = line.Score;
        ownerBg.Visible = line.IsOwn;
        if (line.Tickets is { } cash) cashTxt.Text = cash > 0 ? "+" + Numbers.Format(cash) : Numbers.Format(cash);
        Show(action);
    }

    /// <summary>Returns the hero's drawing; empty if this version doesn't know the hero.</summary>
    internal static string GetLook(ResultLine line) =>
        line.Look != "" ? line.Look : GameData.HeroOf(line.Player.heroGuid)?.Folder ?? "";

    internal static string FormatName(string name, bool isOwn, bool isTeamMate) =>
        $"<color={HeroRow.GetNameColour(isOwn, isTeamMate)}>{PlayerText.ToSingleLine(name)}</color>";
    internal static string GetTeamLook(bool isTeamMate) => isTeamMate ? Blue : Red;

    /// <summary>
    /// Shows the buttons for an action in place of the medal, the score and the tickets. With None, shows these three.
    /// </summary>
    public void Show(FinishAction action)
    {
        this.action = action;
        if (Line == null) return;
        addFriendBtn.Visible = action == FinishAction.AddFriend && Line.IsStranger;
        accusationBtn.Visible = action == FinishAction.Report && Line.IsReportable;
        bool hasNoButton = !addFriendBtn.Visible && !accusationBtn.Visible;
        bool hasMedal = hasNoButton && Line.Player.isMvp;
        mvpWin.Visible = hasMedal && Line.IsWinner;
        mvpFail.Visible = hasMedal && !Line.IsWinner;
        scoreTxt.Visible = hasNoButton;
        cashObj.Visible = Line.Tickets != null && action == FinishAction.None;
    }
}

/// <summary>A row with kills, deaths, assists and equipment.</summary>
public sealed class FinishItem : FinishRow
{
    const int SlotCount = 6, MaxScoreLength = 12;

    static readonly IReadOnlySet<string> knownItems =
        GameData.ShopEquipment.Select(static commodity => Numbers.Format(commodity.Index)).ToHashSet();

    readonly Widget kda;                                        // kills, deaths and assists
    readonly ScrollList equipImgs;
    string[] itemIndexes = [];

    public FinishItem(Node widgets) : base(widgets, "hero", "nickname")
    {
        kda = widgets.Find<Widget>("kda");
        equipImgs = widgets.Find<ScrollList>("equipImgs");
        equipImgs.Count = SlotCount;
        equipImgs.Bind = (slot, i) =>
        {
            bool isKnown = i < itemIndexes.Length && knownItems.Contains(itemIndexes[i]);
            slot.Find<Widget>("item").Look = isKnown ? "item/" + itemIndexes[i] : "";
        };
    }

    public override void SetInfo(ResultLine? line)
    {
        base.SetInfo(line);
        if (line == null) return;
        kda.Text = PlayerText.ToSingleLine(line.Player.kda, MaxScoreLength);
        itemIndexes = line.Player.equipmentId.Split('/');
        equipImgs.Refresh();
    }
}

/// <summary>
/// A row with a player's numbers and their shares of the team's totals. If <see cref="PlayerInfo"/> has a field for a
/// number and one for its share, such as coin and coinPercentVal, the bar "coin" shows both.
/// </summary>
public sealed class FinishDataItem(Node widgets) : FinishRow(widgets, "heroIcon", "playerName")
{
    const string ShareSuffix = "PercentVal";

    static readonly (FieldInfo Amount, FieldInfo Share)[] numbers = [.. typeof(PlayerInfo).GetFields()
        .Where(static field => field.Name.EndsWith(ShareSuffix))
        .Select(static share => (typeof(PlayerInfo).GetField(share.Name[..^ShareSuffix.Length])!, share))];

    public override void SetInfo(ResultLine? line)
    {
        base.SetInfo(line);
        if (line?.Player is not { } player) return;
        foreach (var (amount, share) in numbers)
            ShowBar(amount.Name, (int)amount.GetValue(player)!, (float)share.GetValue(player)!);
    }

    void ShowBar(string id, int amount, float share)
    {
        var bar = Widgets.Find(id);
        bar.Find<Widget>("num").Text = Numbers.Format(amount);
        bar.Find<Widget>("percentage").Text = Numbers.FormatDecimal(share * 100, "0.0") + "%";
        bar.Find<Widget>("fill").Fill = Math.Clamp(share, 0, 1);
    }
}
