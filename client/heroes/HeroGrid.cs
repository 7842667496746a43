using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>All heroes on a page, with tabs that filter them by role.</summary>
sealed class HeroGrid
{
    /// <summary>The tabs. Every hero has the role 0.</summary>
    static readonly (string Term, HeroType Role)[] roles =
        [("全部", 0), ("坦克", HeroType.Tank), ("战士", HeroType.Warriors), ("刺客", HeroType.Assassins), ("法师", HeroType.Mage),
            ("射手", HeroType.Shooter)];

    [Id] readonly ScrollList toggles = null!, content = null!;

    HeroInfo[] shownHeroes = [];
    int role = -1;

    /// <param name="page">built from the table "heroes"</param>
    /// <param name="fill">adds more details to a hero's card</param>
    public HeroGrid(Node page, Action<HeroInfo> onChosen, Action<Node, HeroInfo>? fill = null)
    {
        IdAttribute.Bind(this, page);
        toggles.Bind = (row, i) =>
        {
            ((Widget)row).Text = MenuManager.Localization(roles[i].Term);
            page.Scene!.App.Screens.ApplyLook((Widget)row, i == role ? "btn_gold_selected" : "btn_blue");
        };
        toggles.OnTap(i =>
        {
            GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
            Filter(i);
        });
        toggles.Count = roles.Length;
        content.Bind = (row, i) =>
        {
            row.Find<Widget>("portrait").Look = "cat/" + shownHeroes[i].Folder;
            row.Find<Widget>("heroName").Text = MenuManager.Localization(shownHeroes[i].HeroName);
            fill?.Invoke(row, shownHeroes[i]);
        };
        content.OnTap(i => onChosen(shownHeroes[i]));
    }

    /// <summary>Returns the names of a hero's roles, such as "坦克/射手".</summary>
    public static string GetOccupation(HeroType type) =>
        string.Join('/',
            roles[1..].Where(role => type.HasFlag(role.Role))
                .Select(static role => MenuManager.Localization(role.Term)));

    /// <summary>Shows the heroes of all roles.</summary>
    public void Open() => Filter(0);

    public void Refresh() => content.Refresh();

    void Filter(int roleIndex)
    {
        role = roleIndex;
        shownHeroes = [.. GameData.Heroes.Where(hero => hero.Role.HasFlag(roles[roleIndex].Role))];
        content.Count = shownHeroes.Length;
        content.Offset = 0;
        toggles.Refresh();
        content.Refresh();
    }
}
