using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What a player decides for a match. All else that his <see cref="RuntimePlayer"/> holds his server knows.</summary>
[Wire]
public sealed partial record PlayerChoice
{
    /// <summary>-1: none yet.</summary>
    public int HeroIndex = -1;

    /// <summary>0: as he comes.</summary>
    public int Skin;

    /// <summary>Which of his sets of heirlooms the hero wears.</summary>
    public int Page;

    public bool Lock;
    public bool IsConfirmStartGame;
}
