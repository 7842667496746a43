using Velmora.Screen.Motion;

namespace Velmora.Client.PetHome;

/// <summary>
/// The wallpaper and the furniture that the player has unlocked, the progress of the home, and the next piece of
/// furniture.
/// </summary>
public sealed class PetRoom : Component
{
    /// <summary>Seconds in which a new piece of furniture grows to its full size.</summary>
    const float AppearTime = .5f;

    /// <summary>Seconds from one new piece of furniture to the next.</summary>
    const float Interval = .3f;

    [Id] readonly Widget wall = null!, homeLevelText = null!, homeFill = null!, homeProgressText = null!,
        homeGrowthValueText = null!, homeTipsText = null!;
    readonly List<(PetHomeUnlockContent Piece, Node Widget)> furniture = [];
    float shownGrowth = -1;

    static PetHomeGrowthValue Growth => PetConfigInfo.OfGame.petConfigData.homeGrowthValue;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        var room = Node.Find("room");
        foreach (var piece in Growth.unlockContent) furniture.Add((piece, room.Find(piece.name)));
    }

    /// <summary>Scales the room so that the walls reach every edge, however high the window is.</summary>
    protected override void OnUpdate(float time) =>
        wall.Parent!.Zoom = Math.Max(1, App.Stage.Root.Size.Y / wall.Size.Y);

    /// <param name="isAnimated">whether to animate new furniture and wallpaper</param>
    public void Show(PetInfo info, bool isAnimated)
    {
        if (shownGrowth == info.homeGrowthValue) return;
        shownGrowth = info.homeGrowthValue;
        int growth = (int)MathF.Round(shownGrowth);
        int neededXp = PetConfigInfo.OfGame.GetHomeNextLevelXP(info.homeLevel);
        homeLevelText.Text = Numbers.FormatLevel(info.homeLevel + 1);
        homeGrowthValueText.Text = Numbers.Format(growth);
        homeProgressText.Text = $"{Numbers.Format(growth)}/{Numbers.Format(neededXp)}";
        homeFill.Fill = Math.Clamp((float)growth / neededXp, 0, 1);
        homeTipsText.Text = GetNextFurnitureTip(growth);
        SetWallpaper("room_wall_" + Math.Min(info.homeLevel + 1, Growth.growthValue.Count), isAnimated);
        Furnish(isAnimated);
    }

    /// <summary>
    /// Returns a text that says how much growth is missing for the next piece of furniture; "" if the player has all.
    /// </summary>
    static string GetNextFurnitureTip(int growth) =>
        PetConfigInfo.OfGame.GetHomeUnlock(growth) is { } nextPiece
            ? PetTexts.Format(nextPiece.tips, Numbers.Format(nextPiece.value - growth)) : "";

    void SetWallpaper(string look, bool isAnimated)
    {
        if (isAnimated && wall.Look != look) App.Tweens.Run(wall, AppearTime, t => wall.Alpha = t);
        wall.Look = look;
    }

    void Furnish(bool isAnimated)
    {
        int addedCount = 0;
        foreach (var (piece, widget) in furniture)
        {
            bool isUnlocked = shownGrowth >= piece.value;
            if (isAnimated && isUnlocked && !widget.Visible)
            {
                widget.Scale = 0;
                App.Tweens.Run(widget, AppearTime, t => widget.Scale = t, Ease.OutBack, delay: addedCount * Interval);
                addedCount++;
            }
            widget.Visible = isUnlocked;
        }
        if (addedCount > 0) App.Sound.Play("pethome/furniture");
    }
}
