using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// Something that a player does with what he owns. It says only what he does; what that costs and brings is reckoned from his
/// rows, by the server for good, and by his own game to show it beforehand.
/// </summary>
/// <param name="Classes">of rows that it needs beside the account: his own rows, and those of everybody</param>
public abstract record Deed<T>([property: JsonIgnore] params string[] Classes) : IChange<Done<T>>
{
    /// <summary>Changes the books, and says what came of it.</summary>
    /// <exception cref="CloudException">It isn't to be had, or not any more. Then nothing has changed.</exception>
    public abstract T Do(Books books);
}

/// <param name="Rows">those that were changed, as they are now</param>
public sealed record Done<T>(T Got, RowData[] Rows);
