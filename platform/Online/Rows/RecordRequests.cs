using System.Text.Json;

namespace Velmora.Online;

/// <summary>Rows that meet all conditions.</summary>
public sealed record FindRows(Search Search) : IRequest<RowData[]>;

public sealed record CountRows(Search Search) : IRequest<int>;

/// <summary>All changes, or none. The answer has the changed rows in the same order, null where there was none to change.</summary>
public sealed record SaveRows([Most(30)] params Change[] Changes) : IChange<RowData?[]>;

/// <summary>
/// Rows of a player that have changed, as they are now. The server sends them to all devices of that player, whoever has changed them: before the
/// response, if it was a request.
/// </summary>
public sealed record RowsNotice(string Player, RowData[] Rows);

/// <summary>
/// One row's change. Without an id it means the row that a player has in this class: the caller's, unless
/// <paramref name="Of"/> names another.
/// </summary>
public sealed record Change([Most(Most.Id)] string Class, [Most(Most.Id)] string? Id = null, [Most(Most.Id)] string? Of = null)
{
    /// <summary>Fields that are written. <c>map/entry</c> is an entry of a map: what else stands there stays.</summary>
    [Most(500, Each = 64 << 10)] public Dictionary<string, JsonElement>? Set { get; init; }

    /// <summary>When given, a missing row is made with these fields, too. A row that exists doesn't get them.</summary>
    [Most(500, Each = 64 << 10)] public Dictionary<string, JsonElement>? First { get; init; }
}

/// <summary>What to look for in a class.</summary>
public sealed record Search([Most(Most.Id)] string Class)
{
    public const string Id = "objectId", CreatedAt = "createdAt", UpdatedAt = "updatedAt";

    [Most(10)] public List<Condition> Conditions { get; init; } = [];
    [Most(10)] public List<Order> Orders { get; init; } = [];
    [Most(1_000_000)] public int? Limit { get; init; }
    [Most(1_000_000)] public int Skip { get; init; }

    public Search Where<T>(string field, T value) => With(field, Compare.Equal, value);
    public Search AtLeast<T>(string field, T value) => With(field, Compare.AtLeast, value);
    public Search OneOf(string field, IEnumerable<string> values) => With(field, Compare.OneOf, values.ToArray());

    public Search By(string field, bool descending = false)
    {
        Orders.Add(new(field, descending));
        return this;
    }

    Search With<T>(string field, Compare how, T value)
    {
        Conditions.Add(new(field, how, CloudJson.Write(value)));
        return this;
    }
}

public enum Compare { Equal, AtLeast, OneOf }

public sealed record Condition([Most(Most.Id)] string Field, Compare How, [Most(50_000)] JsonElement Value);

public sealed record Order([Most(Most.Id)] string Field, bool Descending);
