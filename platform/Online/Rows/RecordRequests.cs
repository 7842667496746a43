using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Online;

/// <summary>Requests the rows that meet all conditions.</summary>
public sealed record FindRows(RowQuery Search) : IRequest<RowData[]>;

public sealed record CountRows(RowQuery Search) : IRequest<int>;

/// <summary>
/// Saves all changes or, if one of them fails, none. The response has the changed rows in the same order, with null
/// where there was no row to change.
/// </summary>
public sealed record SaveRows([MaxSize(30)] params RowChange[] Changes) : IChange<RowData?[]>;

/// <summary>
/// A player's changed rows. The server sends them to all devices of that player, whatever has caused the change. If it
/// was a request, they arrive before its response.
/// </summary>
public sealed record RowsNotice(string Player, RowData[] Rows);

/// <summary>
/// A change of one row. Without an ID, it applies to the caller's row of this class, or to that of
/// <paramref name="Owner"/>. The names in JSON are fixed: older clients send them.
/// </summary>
public sealed record RowChange([MaxSize(MaxSize.Id)] string Class, [MaxSize(MaxSize.Id)] string? Id = null,
    [MaxSize(MaxSize.Id)][property: JsonPropertyName("Of")] string? Owner = null)
{
    /// <summary>The fields to write. <c>map/entry</c> writes one entry of a map and keeps the others.</summary>
    [MaxSize(500, Each = 64 << 10)] public Dictionary<string, JsonElement>? Set { get; init; }

    /// <summary>If set, a missing row is created with these fields as well. An existing row doesn't get them.</summary>
    [MaxSize(500, Each = 64 << 10), JsonPropertyName("First")]
    public Dictionary<string, JsonElement>? InitialFields { get; init; }
}

/// <summary>A search for rows of one class.</summary>
public sealed record RowQuery([MaxSize(MaxSize.Id)] string Class)
{
    public const string Id = "objectId", CreatedAt = "createdAt", UpdatedAt = "updatedAt";

    [MaxSize(10)] public List<RowCondition> Conditions { get; init; } = [];
    [MaxSize(10)] public List<SortOrder> Orders { get; init; } = [];
    [MaxSize(1_000_000)] public int? Limit { get; init; }
    [MaxSize(1_000_000)] public int Skip { get; init; }

    public RowQuery Where<T>(string field, T value) => With(field, Compare.Equal, value);
    public RowQuery AtLeast<T>(string field, T value) => With(field, Compare.AtLeast, value);
    public RowQuery OneOf(string field, IEnumerable<string> values) => With(field, Compare.OneOf, values.ToArray());

    public RowQuery OrderBy(string field, bool descending = false)
    {
        Orders.Add(new(field, descending));
        return this;
    }

    RowQuery With<T>(string field, Compare comparison, T value)
    {
        Conditions.Add(new(field, comparison, CloudJson.Write(value)));
        return this;
    }
}

public enum Compare { Equal, AtLeast, OneOf }

public sealed record RowCondition([MaxSize(MaxSize.Id)] string Field, Compare How, [MaxSize(50_000)] JsonElement Value);

public sealed record SortOrder([MaxSize(MaxSize.Id)] string Field, bool Descending);
