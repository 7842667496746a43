using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Lists from which heroes are drawn at random, for bots and for players who haven't chosen one. In a player's first
/// matches, bots only get heroes that are easy to understand and to beat. The lists are in heroes/first_matches.json,
/// with the names of the heroes' folders.
/// </summary>
public sealed class FirstMatches : Asset
{
    internal const string File = "heroes/first_matches";

    /// <summary>Number of matches that count as a player's first.</summary>
    public const int Count = 3;

    static readonly FirstMatches none = new();

    /// <summary>Returns the lists from the data. If there are none, all heroes can be chosen at random.</summary>
    public static FirstMatches Of(Frame frame) => frame.Assets.Find<FirstMatches>(File) ?? none;

    /// <summary>Heroes of the player and the opponent in the tutorial.</summary>
    public int Learner, Opponent;

    /// <summary>
    /// Heroes of bots in a player's first matches. Friends: in the player's team. Foes: in the other team.
    /// </summary>
    public int[] Friends = [], Foes = [];

    /// <summary>Heroes of all bots in matches of level 2, which follow a player's first matches.</summary>
    public int[] Later = [];

    /// <summary>
    /// Heroes that are never chosen at random, because they belong to the tutorial or bots can't play them.
    /// </summary>
    public int[] NotDrawn = [];

    public bool CanBeRandom(int hero) => !NotDrawn.Contains(hero);
}
