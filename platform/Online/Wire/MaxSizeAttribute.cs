namespace Velmora.Online;

/// <summary>
/// The maximum size of a field in a message to the server: characters of a text, entries of a list, or the absolute
/// value of a number. The server checks every message against it, and doesn't start if a field has none.
/// </summary>
[AttributeUsage(AttributeTargets.Parameter | AttributeTargets.Property | AttributeTargets.Field)]
public sealed class MaxSizeAttribute(long value) : Attribute
{
    public long Value => value;

    /// <summary>The maximum for each text or number in a list.</summary>
    public long Each { get; init; } = -1;
}

public static class MaxSize
{
    /// <summary>
    /// Maximum characters of an ID that the server has assigned: of a row, an account, a room or a match.
    /// </summary>
    public const int Id = 100;

    /// <summary>For numbers that are only compared, such as times.</summary>
    public const long Unlimited = long.MaxValue;
}
