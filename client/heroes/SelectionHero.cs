using Velmora.Client.Core;
using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>All cats over a page that wants to know one of them: a tap tells it.</summary>
public sealed class SelectionHero : Component
{
    static readonly (string Term, HeroType Role)[] roles =
        [("全部", 0), ("坦克", HeroType.Tank), ("战士", HeroType.Warriors), ("刺客", HeroType.Assassins), ("法师", HeroType.Mage), ("射手", HeroType.Shooter)];

    [Id] readonly Rows toggles = null!, content = null!;
    [Id] readonly Widget back = null!;

    HeroInfo[] shown = [];
    int role = -1;

    public Action<HeroInfo>? SelectionAction;

    /// <summary>The scene's one.</summary>
    public static SelectionHero Of(Scene scene, Action<HeroInfo> chosen)
    {
        var picker = scene.Root.ComponentBelow<SelectionHero>();
        if (picker == null)
        {
            var page = scene.App.Screens.Build("heroes");
            page.Visible = false;
            picker = scene.Root.Add(page).Attach(new SelectionHero());
            Purse.AddTo(page);
        }
        picker.SelectionAction = chosen;
        return picker;
    }

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        back.Clicked += ChangeActive;
        toggles.Bind = (row, i) => (((Widget)row).Text, ((Widget)row).Look) = (MenuManager.Localization(roles[i].Term), i == role ? "btn_gold_selected" : "btn_blue");
        toggles.OnTap(i =>
        {
            GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
            Filter(i);
        });
        toggles.Count = roles.Length;
        content.Bind = (row, i) => (row.Find<Widget>("portrait").Look, row.Find<Widget>("heroName").Text) = ("cat/" + shown[i].Folder, MenuManager.Localization(shown[i].HeroName));
        content.OnTap(i =>
        {
            SelectionAction?.Invoke(shown[i]);
            ChangeActive();
        });
    }

    public void ChangeActive()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        Node.Visible = !Node.Visible;
        if (!Node.Visible) return;
        Node.ToFront();
        Filter(0);
    }

    void Filter(int chosen)
    {
        role = chosen;
        shown = [.. GameData.Heroes.Where(hero => (hero.Role & roles[chosen].Role) == roles[chosen].Role)];
        (content.Count, content.Offset) = (shown.Length, 0);
        toggles.Refresh();
        content.Refresh();
    }
}
