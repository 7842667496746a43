using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Heroes drawn for bots, and for players who haven't chosen. The first matches of a player only have a few, which are
/// easy to follow and to beat. The file heroes/first_matches.json lists them by the names of their folders.
/// </summary>
public sealed class FirstMatches : Asset
{
    internal const string File = "heroes/first_matches";

    /// <summary>Number of matches that count as a player's first.</summary>
    public const int Count = 3;

    static readonly FirstMatches none = new();

    /// <summary>Returns the settings from the data. Without any, all heroes are drawn.</summary>
    public static FirstMatches Of(Frame frame) => frame.Assets.Find<FirstMatches>(File) ?? none;

    /// <summary>Heroes of the player and the opponent in the tutorial.</summary>
    public int Learner, Opponent;

    /// <summary>Heroes of bots with and against the player in the first matches.</summary>
    public int[] Friends = [], Foes = [];

    /// <summary>Heroes of all bots in the matches after that.</summary>
    public int[] Later = [];

    /// <summary>
    /// Heroes that are never drawn at random, because they belong to the tutorial or bots can't play them.
    /// </summary>
    public int[] NotDrawn = [];

    public bool IsDrawn(int hero) => !NotDrawn.Contains(hero);
}
