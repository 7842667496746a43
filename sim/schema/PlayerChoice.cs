using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// The choices that a player makes before a match. The server adds everything else in <see cref="RuntimePlayer"/>.
/// </summary>
[Wire]
public sealed partial record PlayerChoice
{
    /// <summary>Index of the hero. -1: none yet.</summary>
    public int HeroIndex = -1;

    /// <summary>Number of the skin. 0: the hero's standard look.</summary>
    public int Skin;

    /// <summary>Set of heirlooms that the hero wears.</summary>
    public int Page;

    /// <summary>Whether the player's choice of a hero is final.</summary>
    public bool Lock;
    /// <summary>Whether the player has confirmed the match.</summary>
    public bool IsConfirmStartGame;
}
