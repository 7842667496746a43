namespace Velmora.Sim;

/// <summary>The lessons of the tutorial match. Their scripts have the same numbers.</summary>
public static class TutorialLesson
{
    /// <summary>The lessons, in their order.</summary>
    public const int Buy = 0, Learn = 1, Move = 2, Attack = 3, Cast = 4, Farm = 5, BuyMore = 6, LookAround = 7,
        Scoreboard = 8, DestroyTower = 9, DestroyPalace = 10;

    /// <summary>
    /// Lessons outside the sequence: a tower is near, a tower aims at the hero, and the scoreboard must be closed.
    /// </summary>
    public const int TowerNear = 11, TowerAims = 12, CloseScore = 13;
}
