using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// The choices of a player for a match. The server knows everything else in <see cref="RuntimePlayer"/>.
/// </summary>
[Wire]
public sealed partial record PlayerChoice
{
    /// <summary>-1: none yet.</summary>
    public int HeroIndex = -1;

    /// <summary>0: the hero's own look.</summary>
    public int Skin;

    /// <summary>Set of heirlooms that the hero wears.</summary>
    public int Page;

    public bool Lock;
    public bool IsConfirmStartGame;
}
