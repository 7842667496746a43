using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>How a heirloom looks: in its place, in the cabinet beside, and where it is upgraded.</summary>
static class InheritItem
{
    public static readonly string[] Types = ["肩甲", "头盔", "项链", "护手", "胸甲", "戒指", "武器", "鞋子", "饰品"];

    public static string Cell(InheritInfoAsset? piece) => $"cell_{(int)(piece?.Quality ?? InheritQuality.Empty)}";

    public static string Picture(InheritInfoAsset piece) => "item/h_" + piece.PieceId;

    /// <summary>What an empty place or set says: who owns nothing can't pick anything.</summary>
    public static string Advice => MenuManager.Localization(UserManager.Instance.Gear.infos.Count == 0 ? "还没有传承，去开宝箱吧" : "这里还空着，挑一件传承吧");

    /// <summary>Names are a little paler than the quality itself.</summary>
    public static (Color Name, Color Quality) Colours(InheritQuality quality) => quality switch
    {
        InheritQuality.Rare => (Colour("#F0CCFF"), Colour("#DF7DFF")),
        InheritQuality.Epic => (Colour("#FFDDB8"), Colour("#FFB070")),
        _ => (Colour("#DCEFFF"), Colour("#7DBDFF"))
    };

    /// <summary>How far the piece is on its way to the next level: blue, green when it can rise, gold when it can't go higher.</summary>
    public static void ShowProgress(Widget bar, Widget text, InheritInfo own)
    {
        int need = GearLevel.GetUpgradeDebris(own.level);
        bool isHighest = own.level >= GearLevel.Highest, canRise = own.debris >= need;
        (bar.Tint, bar.Fill) = (Colour(isHighest ? "#FFC93A" : canRise ? "#5AC85A" : "#6FA8FF"), isHighest || canRise ? 1 : (float)own.debris / need);
        bar.Visible = bar.Fill > 0;
        text.Text = isHighest ? "Max" : $"{own.debris}/{need}";
    }

    static Color Colour(string text) => Screen.Drawing.Colours.Parse(text);

    /// <summary>A place of the set, with what stands there.</summary>
    public static void Show(Node row, int place, int id, bool isChosen)
    {
        var piece = GearPage.Piece(id);
        row.Find<Widget>("bg").Look = Cell(piece);
        row.Find<Widget>("typeTxt").Text = MenuManager.Localization(Types[place]);
        row.Find("selectionFrame").Visible = isChosen;
        var (icon, name) = (row.Find<Widget>("iconImg"), row.Find<Widget>("nameTxt"));
        row.Find("levelTxt").Visible = row.Find("typeTxt").Visible = piece != null;
        // A free place shows the shadow of what goes there.
        (icon.Tint, icon.Alpha) = piece == null ? (Colour("#1C0F34"), .45f) : (Color.White, 1);
        if (piece == null) (icon.Look, name.Text) = ($"item/h_{place + 1}01", MenuManager.Localization(Types[place]));
        else
        {
            icon.Look = Picture(piece);
            row.Find<Widget>("levelTxt").Text = Numbers.Level(GearPage.Owned(id)?.level ?? 1);
            name.Text = MenuManager.Localization(piece.Title);
        }
        var (isRed, green) = GearDots.Of(place, id);
        (row.Find("redDot").Visible, row.Find("canUpgradeCountRedDot").Visible) = (isRed, green > 0);
        row.Find<Widget>("canUpgradeCountTxt").Text = Numbers.OnDot(green);
    }
}
