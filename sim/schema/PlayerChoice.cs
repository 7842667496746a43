using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// The choices of a player for a match. The server knows everything else in <see cref="RuntimePlayer"/>.
/// </summary>
[Wire]
public sealed partial record PlayerChoice
{
    /// <summary>Hero by its index. -1: not chosen yet.</summary>
    public int HeroIndex = -1;

    /// <summary>Number of the skin. 0: the hero's standard look.</summary>
    public int Skin;

    /// <summary>Set of heirlooms that the hero wears.</summary>
    public int Page;

    public bool Lock;
    public bool IsConfirmStartGame;
}
