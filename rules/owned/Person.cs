namespace Velmora.Rules;

/// <summary>What everybody sees of a player, and how he stands on the ladder.</summary>
public sealed class Person : IRow
{
    public static string Class => "_User";

    public string nickname = "", avatar = "", shortId = "", username = "";

    /// <summary>He signs in by his device alone.</summary>
    public bool isAnonymous;

    /// <summary>On the ladder: points above those with which all begin, and matches. Null: he hasn't been there.</summary>
    public int? score, win, fail;
}
