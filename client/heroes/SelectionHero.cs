using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>Covers a page with all heroes, so that the player can choose one for it.</summary>
public sealed class SelectionHero : Component, IQuestion
{
    [Id] readonly Widget back = null!;

    HeroGrid grid = null!;

    public Action<HeroInfo>? SelectionAction;

    /// <summary>Returns the scene's dialog. The first call creates it.</summary>
    public static SelectionHero GetOrCreate(Scene scene, Action<HeroInfo> onChosen)
    {
        var picker = scene.Root.GetComponentInChildren<SelectionHero>();
        if (picker == null)
        {
            var page = scene.App.Screens.Build("heroes");
            page.Visible = false;
            picker = scene.Root.Add(page).Attach(new SelectionHero());
            BalanceBar.AddTo(page);
        }
        picker.SelectionAction = onChosen;
        return picker;
    }

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        back.Clicked += ChangeActive;
        back.Attach(new KeyShortcut());
        grid = new(Node, hero =>
        {
            SelectionAction?.Invoke(hero);
            ChangeActive();
        });
    }

    public void ChangeActive()
    {
        Node.Visible = !Node.Visible;
        if (!Node.Visible) return;
        Node.MoveToFront();
        grid.Open();
    }
}
