namespace Velmora.Online;

/// <summary>
/// How large a field of a message to the server may be: the characters of a text, the entries of a list, the value of a number,
/// below 0 as above. The server checks each message by it, and doesn't start while a field lacks one.
/// </summary>
[AttributeUsage(AttributeTargets.Parameter | AttributeTargets.Property | AttributeTargets.Field)]
public sealed class MostAttribute(long value) : Attribute
{
    public long Value => value;

    /// <summary>The same for each text or number in a list.</summary>
    public long Each { get; init; } = -1;
}

public static class Most
{
    /// <summary>Characters of a name that the server has given: of a row, an account, a room, a match.</summary>
    public const int Id = 100;

    /// <summary>For a number that is only compared, as a time.</summary>
    public const long Any = long.MaxValue;
}
