using Velmora.Screen.Motion;

namespace Velmora.Client.PetHome;

/// <summary>Walls and furniture: all that the home has grown into.</summary>
public sealed class PetRoom : Component
{
    const float Coming = .5f, Apart = .3f;

    [Id] readonly Widget wall = null!;
    readonly List<(PetHomeUnlockContent Piece, Node Widget)> furniture = [];
    int walls;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        var home = PetConfigInfo.OfGame.petConfigData.homeGrowthValue;
        foreach (var piece in home.unlockContent) furniture.Add((piece, Node.Find(piece.name)));
        walls = home.growthValue.Count;
    }

    /// <param name="isNew">the player sees it come</param>
    public void Show(PetInfo info, bool isNew)
    {
        string paper = "room_wall_" + Math.Min(info.homeLevel + 1, walls);
        if (isNew && wall.Look != paper) App.Tweens.Run(wall, Coming, t => wall.Alpha = t);
        wall.Look = paper;
        int came = 0;
        foreach (var (piece, widget) in furniture)
        {
            bool isThere = info.homeGrowthValue >= piece.value;
            if (isNew && isThere && !widget.Visible)
            {
                widget.Scale = 0;
                App.Tweens.Run(widget, Coming, t => widget.Scale = t, Ease.OutBack, wait: came++ * Apart);
            }
            widget.Visible = isThere;
        }
        if (came > 0) App.Sound.Play("pethome/furniture");
    }
}
