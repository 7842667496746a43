using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>Shows heirlooms: in a set, in the list of alternatives, and in the upgrade window.</summary>
static class InheritItem
{
    public static readonly string[] Types = ["肩甲", "头盔", "项链", "护手", "胸甲", "戒指", "武器", "鞋子", "饰品"];

    public static string GetCellLook(InheritInfoAsset? piece) =>
        $"cell_{(int)(piece?.Quality ?? InheritQuality.Empty)}";

    public static string GetImageLook(InheritInfoAsset piece) => "item/h_" + piece.PieceId;

    /// <summary>The text for an empty slot or set. It tells players without heirlooms to open chests.</summary>
    public static string EmptyHint =>
        MenuManager.Localization(UserManager.Instance.Heirlooms.infos.Count == 0 ? "还没有传承，去开宝箱吧" : "这里还空着，挑一件传承吧");

    /// <summary>Returns the colours for a quality. Names are a little paler.</summary>
    public static (Color Name, Color Quality) GetColours(InheritQuality quality) => quality switch
    {
        InheritQuality.Rare => (ParseColour("#F0CCFF"), ParseColour("#DF7DFF")),
        InheritQuality.Epic => (ParseColour("#FFDDB8"), ParseColour("#FFB070")),
        _ => (ParseColour("#DCEFFF"), ParseColour("#7DBDFF"))
    };

    /// <summary>
    /// Shows the progress towards the next level: blue, green if the heirloom can be upgraded, gold at the highest
    /// level.
    /// </summary>
    public static void ShowProgress(Widget bar, Widget text, InheritInfo heirloom)
    {
        int neededDebris = HeirloomLevel.GetUpgradeDebris(heirloom.level);
        bool isHighest = heirloom.level >= HeirloomLevel.MaxLevel, canUpgrade = heirloom.debris >= neededDebris;
        if (isHighest) bar.Tint = ParseColour("#FFC93A");
        else bar.Tint = ParseColour(canUpgrade ? "#5AC85A" : "#6FA8FF");
        bar.Fill = isHighest || canUpgrade ? 1 : (float)heirloom.debris / neededDebris;
        bar.Visible = bar.Fill > 0;
        text.Text = isHighest ? "Max" : $"{heirloom.debris}/{neededDebris}";
    }

    static Color ParseColour(string text) => Screen.Drawing.Colours.Parse(text);

    /// <summary>Shows a slot of a set, and the heirloom in it.</summary>
    public static void Show(Node row, int place, int id, bool isChosen)
    {
        var piece = HeirloomSets.FindHeirloom(id);
        row.Find<Widget>("bg").Look = GetCellLook(piece);
        row.Find<Widget>("typeTxt").Text = MenuManager.Localization(Types[place]);
        row.Find("selectionFrame").Visible = isChosen;
        var (icon, name) = (row.Find<Widget>("iconImg"), row.Find<Widget>("nameTxt"));
        row.Find("levelTxt").Visible = row.Find("typeTxt").Visible = piece != null;
        // An empty slot shows the silhouette of an heirloom that fits into it.
        (icon.Tint, icon.Alpha) = piece == null ? (ParseColour("#1C0F34"), .45f) : (Color.White, 1);
        if (piece == null)
        {
            icon.Look = $"item/h_{place + 1}01";
            name.Text = MenuManager.Localization(Types[place]);
        }
        else
        {
            icon.Look = GetImageLook(piece);
            row.Find<Widget>("levelTxt").Text = Numbers.FormatLevel(HeirloomSets.FindOwned(id)?.level ?? 1);
            name.Text = MenuManager.Localization(piece.Title);
        }
        var (isRed, green) = HeirloomBadges.GetBadges(place, id);
        (row.Find("redDot").Visible, row.Find("canUpgradeCountRedDot").Visible) = (isRed, green > 0);
        row.Find<Widget>("canUpgradeCountTxt").Text = Numbers.FormatForDot(green);
    }
}
