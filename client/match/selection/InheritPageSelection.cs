using Velmora.Client.Core;
using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The player's sets of heirlooms: what each gives while a finger is on it, and which one the chosen hero wears.</summary>
/// <param name="pageOf">the set that he wears now</param>
/// <param name="use">he wears another one from now on</param>
sealed class InheritPageSelection(Func<int> pageOf, Action<int> use) : Panel("", "inheritPages")
{
    [Id] readonly Rows itemParent = null!, attributeItemParent = null!;
    [Id] readonly Node attributeView = null!;

    readonly Dictionary<Node, int> pressed = [];
    List<AttributeInfo> totals = [];

    static List<InheritPage> Pages => UserManager.Instance.inheritPageInfos;

    protected override void OnCreate()
    {
        attributeView.Visible = false;
        attributeItemParent.Bind = (row, i) => InheritAttributeItem.Show(row, totals[i]);
        itemParent.Bind = Fill;
        itemParent.OnTap(OnUse, "useBtn");
        itemParent.OnTap(OnChangeName, "changeNameBtn");
    }

    public override void Open()
    {
        (itemParent.Count, attributeView.Visible) = (Pages.Count, false);
        itemParent.Refresh();
        base.Open();
    }

    void Fill(Node row, int page)
    {
        if (pressed.TryAdd(row, page)) ((Widget)row).Touched += touch => OnShowDetails(touch.Phase is Phase.Down or Phase.Move, pressed[row]);
        pressed[row] = page;
        bool isUsed = page == pageOf();
        ((Widget)row).Look = isUsed ? "row_dark_selected" : "row_dark";
        row.Find<Widget>("levelTxt").Text = LevelOf(page);
        row.Find<Widget>("nameTxt").Text = NameOf(page);
        (row.Find("useBtn").Visible, row.Find("inUse").Visible) = (!isUsed, isUsed);
    }

    public static string LevelOf(int page) => "Lv " + Numbers.Of(GearPage.GetInheritPageInfo(Pages[page].ids, out _));
    public static string NameOf(int page) => Screen.Text.RichText.Plain(Pages[page].name).Replace("传承页", MenuManager.Localization("传承页"));

    void OnShowDetails(bool isDown, int page)
    {
        if (attributeView.Visible == isDown) return;
        attributeView.Visible = isDown;
        if (!isDown) return;
        GearPage.GetInheritPageInfo(Pages[page].ids, out totals);
        attributeItemParent.Count = totals.Count;
        attributeItemParent.Refresh();
    }

    void OnChangeName(int page) => NewNameView.Of(Scene).Show(Pages[page].name, name =>
    {
        if (string.IsNullOrWhiteSpace(name)) return;
        Pages[page].name = name;
        use(pageOf());                       // its name stands on the button, too
        itemParent.Refresh();
        _ = TapDataStorage.Instance.UpdateInheritData(Pages, UserManager.Instance.inheritInfos);
    });

    void OnUse(int page)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        use(page);
        itemParent.Refresh();
    }
}
