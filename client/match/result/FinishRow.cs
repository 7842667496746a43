using System.Reflection;

namespace Velmora.Client.Match;

/// <summary>The buttons at the right end of the result rows. None shows the scores there instead.</summary>
public enum FinishAction { None, AddFriend, Report }

/// <summary>A player's row in the results of a match.</summary>
public abstract class FinishRow
{
    const string Blue = "fill/#3C93FF", Red = "fill/#FF5A48";

    readonly Widget face, name, side, level, scoreTxt, cashTxt, addFriendBtn, accusationBtn;
    readonly Node ownerBg, mvpWin, mvpFail, cashObj;
    FinishAction action;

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
    public void OnTap(Action<ResultLine> card, Action<ResultLine> addFriend, Action<ResultLine> report)
    {
        face.Clicked += () => card(Line!);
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
        string look = LookOf(line);
        face.Look = look == "" ? "" : "bust/" + look;
        name.Text = NameOf(player.userName, line.IsOwn, line.IsTeamMate);
        side.Look = SideOf(line.IsTeamMate);
        level.Text = Numbers.Format(player.level);
        scoreTxt.Text = line.Score;
        ownerBg.Visible = line.IsOwn;
        if (line.Cash is { } cash) cashTxt.Text = cash > 0 ? "+" + Numbers.Format(cash) : Numbers.Format(cash);
        Show(action);
    }

    /// <summary>Returns the hero's drawing; empty if this version doesn't know the hero.</summary>
    internal static string LookOf(ResultLine line) =>
        line.Look != "" ? line.Look : GameData.HeroOf(line.Player.heroGuid)?.Folder ?? "";

    internal static string NameOf(string name, bool isOwn, bool isTeamMate) =>
        $"<color={HeroRow.ColourOf(isOwn, isTeamMate)}>{PlayerText.ToSingleLine(name)}</color>";
    internal static string SideOf(bool isTeamMate) => isTeamMate ? Blue : Red;

    /// <summary>
    /// Shows the buttons for an action in place of the medal, the score and the tickets. None shows these three again.
    /// </summary>
    public void Show(FinishAction action)
    {
        this.action = action;
        if (Line == null) return;
        addFriendBtn.Visible = action == FinishAction.AddFriend && Line.IsStranger;
        accusationBtn.Visible = action == FinishAction.Report && Line.IsReportable;
        bool isPlain = !addFriendBtn.Visible && !accusationBtn.Visible;
        bool hasMedal = isPlain && Line.Player.isMvp;
        mvpWin.Visible = hasMedal && Line.IsWinner;
        mvpFail.Visible = hasMedal && !Line.IsWinner;
        scoreTxt.Visible = isPlain;
        cashObj.Visible = Line.Cash != null && action == FinishAction.None;
    }
}

/// <summary>A row with kills, deaths, assists and equipment.</summary>
public sealed class FinishItem : FinishRow
{
    const int Places = 6, MaxScoreLength = 12;

    static readonly IReadOnlySet<string> known =
        GameData.ShopEquipment.Select(static commodity => Numbers.Format(commodity.Index)).ToHashSet();

    readonly Widget kda;
    readonly ScrollList equipImgs;
    string[] carried = [];

    public FinishItem(Node widgets) : base(widgets, "hero", "nickname")
    {
        kda = widgets.Find<Widget>("kda");
        equipImgs = widgets.Find<ScrollList>("equipImgs");
        equipImgs.Count = Places;
        equipImgs.Bind = (slot, i) =>
        {
            bool isKnown = i < carried.Length && known.Contains(carried[i]);
            slot.Find<Widget>("item").Look = isKnown ? "item/" + carried[i] : "";
        };
    }

    public override void SetInfo(ResultLine? line)
    {
        base.SetInfo(line);
        if (line == null) return;
        kda.Text = PlayerText.ToSingleLine(line.Player.kda, MaxScoreLength);
        carried = line.Player.equipmentId.Split('/');
        equipImgs.Refresh();
    }
}

/// <summary>
/// A row with a player's numbers and their shares of the team's totals. If <see cref="PlayerInfo"/> has a field for a
/// number and one for its share, such as coin and coinPercentVal, the bar "coin" shows both.
/// </summary>
public sealed class FinishDataItem(Node widgets) : FinishRow(widgets, "heroIcon", "playerName")
{
    const string Share = "PercentVal";

    static readonly (FieldInfo Amount, FieldInfo Share)[] numbers = [.. typeof(PlayerInfo).GetFields()
        .Where(static field => field.Name.EndsWith(Share))
        .Select(static share => (typeof(PlayerInfo).GetField(share.Name[..^Share.Length])!, share))];

    public override void SetInfo(ResultLine? line)
    {
        base.SetInfo(line);
        if (line?.Player is not { } player) return;
        foreach (var (amount, share) in numbers)
            Bar(amount.Name, (int)amount.GetValue(player)!, (float)share.GetValue(player)!);
    }

    void Bar(string id, int amount, float share)
    {
        var bar = Widgets.Find(id);
        bar.Find<Widget>("num").Text = Numbers.Format(amount);
        bar.Find<Widget>("percentage").Text = Numbers.FormatDecimal(share * 100, "0.0") + "%";
        bar.Find<Widget>("fill").Fill = Math.Clamp(share, 0, 1);
    }
}
