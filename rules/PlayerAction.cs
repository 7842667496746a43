using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// An action that changes what a player owns. The request only says what the player does. Costs and rewards are
/// calculated from the player's rows. The server does this to save the result, the client to show it in advance.
/// </summary>
/// <param name="Classes">
/// classes of the rows that the action needs besides the account and the prices: the player's own, and shared ones
/// </param>
public abstract record PlayerAction<T>([property: JsonIgnore] params string[] Classes) : IChange<ActionResult<T>>
{
    /// <summary>Changes the player's rows and returns the result.</summary>
    /// <exception cref="CloudException">The action isn't possible. Nothing has changed.</exception>
    public abstract T Apply(ActionContext context);
}

/// <param name="Rows">the changed rows, as they are now</param>
public sealed record ActionResult<T>(T Result, RowData[] Rows);
