using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>A page with all heroes, on which the player chooses the hero for the page behind it.</summary>
public sealed class SelectionHero : Component, IQuestion
{
    [Id] readonly Widget back = null!;

    HeroGrid grid = null!;

    /// <summary>Receives the hero that the player has chosen.</summary>
    public Action<HeroInfo>? SelectionAction;

    /// <summary>Returns this page of the scene. The first call creates it.</summary>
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

    /// <summary>Opens the page if it is closed, and closes it if it is open.</summary>
    public void ChangeActive()
    {
        Node.Visible = !Node.Visible;
        if (!Node.Visible) return;
        Node.MoveToFront();
        grid.Open();
    }
}
