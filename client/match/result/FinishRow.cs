using System.Reflection;

namespace Velmora.Client.Match;

/// <summary>What the result rows show at their right end.</summary>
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
        (this.face, this.name) = (widgets.Find<Widget>(face), widgets.Find<Widget>(name));
        (side, level) = (widgets.Find<Widget>("side"), widgets.Find<Widget>("level"));
        (scoreTxt, cashTxt) = (widgets.Find<Widget>("scoreTxt"), widgets.Find<Widget>("cashTxt"));
        (addFriendBtn, accusationBtn) = (widgets.Find<Widget>("addFriendBtn"), widgets.Find<Widget>("accusationBtn"));
        (ownerBg, mvpWin) = (widgets.Find("ownerBg"), widgets.Find("mvpWin"));
        (mvpFail, cashObj) = (widgets.Find("mvpFail"), widgets.Find("cashObj"));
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

    /// <param name="line">null if nobody has this place</param>
    public virtual void SetInfo(ResultLine? line)
    {
        (Line, Widgets.Visible) = (line, line != null);
        if (line == null) return;
        var player = line.Player;
        string look = LookOf(line);
        face.Look = look == "" ? "" : "bust/" + look;
        name.Text = NameOf(player.userName, line.IsOwn, line.IsTeamMate);
        side.Look = SideOf(line.IsTeamMate);
        (level.Text, scoreTxt.Text, ownerBg.Visible) = (Numbers.Format(player.level), line.Score, line.IsOwn);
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
    /// Shows the buttons for an action in place of the medal, the score and the tickets. None brings those back.
    /// </summary>
    public void Show(FinishAction action)
    {
        this.action = action;
        if (Line == null) return;
        (addFriendBtn.Visible, accusationBtn.Visible) =
            (action == FinishAction.AddFriend && Line.IsStranger, action == FinishAction.Report && Line.IsReportable);
        bool isPlain = !addFriendBtn.Visible && !accusationBtn.Visible;
        (mvpWin.Visible, mvpFail.Visible, scoreTxt.Visible) =
            (isPlain && Line.Player.isMvp && Line.IsWinner, isPlain && Line.Player.isMvp && !Line.IsWinner, isPlain);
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
        (kda, equipImgs) = (widgets.Find<Widget>("kda"), widgets.Find<ScrollList>("equipImgs"));
        equipImgs.Count = Places;
        equipImgs.Bind = (slot, i) => slot.Find<Widget>("item").Look = i < carried.Length && known.Contains(carried[i])
            ? "item/" + carried[i] : "";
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
/// A row with a player's numbers and their share of the team's total. It shows every field of <see cref="PlayerInfo"/>
/// that has a share, such as coin and coinPercentVal, in the bar with the field's name.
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
