using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Which heroes chance gives to bots, and to who hasn't chosen. In somebody's first matches there are few, whom he can follow and
/// beat. Written in heroes/first_matches.json, by their folders.
/// </summary>
public sealed class FirstMatches : Asset
{
    internal const string File = "heroes/first_matches";

    /// <summary>So many matches are somebody's first.</summary>
    public const int Count = 3;

    static readonly FirstMatches none = new();

    /// <summary>Where the data say nothing, all are drawn.</summary>
    public static FirstMatches Of(Frame frame) => frame.Assets.Find<FirstMatches>(File) ?? none;

    /// <summary>Whom the learner of the first lesson plays, and whom he fights.</summary>
    public int Learner, Opponent;

    /// <summary>Bots beside and against a player in his first matches.</summary>
    public int[] Friends = [], Foes = [];

    /// <summary>Bots of both sides in those that follow.</summary>
    public int[] Later = [];

    /// <summary>Never drawn where any hero may come: who stands in a lesson, and whom bots don't understand.</summary>
    public int[] NotDrawn = [];

    public bool IsDrawn(int hero) => !NotDrawn.Contains(hero);
}
