namespace Velmora.Client.Match;

/// <summary>
/// The colours of bars and marks, by which players recognise teams and types of units. Inverse colours show the missing
/// health.
/// </summary>
public sealed record UISettings
{
    public static UISettings Default { get; } = new();

    public Color LocalPlayerHealthColor { get; init; } = new(17, 255, 89);
    public Color HeroFriendTeamHealthColor { get; init; } = new(146, 205, 255);
    public Color HeroEnemyTeamHealthColor { get; init; } = new(255, 93, 60);
    public Color HeroTeamHealthInverseColor { get; init; } = new(76, 88, 128);
    public Color HeroEnemyTeamHealthInverseColor { get; init; } = new(128, 62, 70);
    public Color MinionFriendTeamHealthColor { get; init; } = new(80, 221, 78);
    public Color MinionEnemyTeamHealthColor { get; init; } = new(255, 93, 60);
    public Color TargetColor { get; init; } = new(255, 207, 74);
    public Color NPCHealthColor { get; init; } = new(255, 235, 4);
}
