using System.Text.Json;

namespace Velmora.Online;

/// <summary>Rows that meet all conditions.</summary>
public sealed record FindRows(RowQuery Search) : IRequest<RowData[]>;

public sealed record CountRows(RowQuery Search) : IRequest<int>;

/// <summary>All changes, or none. The answer has the changed rows in the same order, null where there was none to change.</summary>
public sealed record SaveRows([MaxSize(30)] params RowChange[] Changes) : IChange<RowData?[]>;

/// <summary>
/// Rows of a player that have changed, as they are now. The server sends them to all devices of that player, whoever has changed them: before the
/// response, if it was a request.
/// </summary>
public sealed record RowsNotice(string Player, RowData[] Rows);

/// <summary>
/// One row's change. Without an id it means the row that a player has in this class: the caller's, unless
/// <paramref name="Owner"/> names another.
/// </summary>
public sealed record RowChange([MaxSize(MaxSize.Id)] string Class, [MaxSize(MaxSize.Id)] string? Id = null, [MaxSize(MaxSize.Id)] string? Owner = null)
{
    /// <summary>Fields that are written. <c>map/entry</c> is an entry of a map: what else stands there stays.</summary>
    [MaxSize(500, Each = 64 << 10)] public Dictionary<string, JsonElement>? Set { get; init; }

    /// <summary>When given, a missing row is made with these fields, too. A row that exists doesn't get them.</summary>
    [MaxSize(500, Each = 64 << 10)] public Dictionary<string, JsonElement>? InitialFields { get; init; }
}

/// <summary>What to look for in a class.</summary>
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

    RowQuery With<T>(string field, Compare how, T value)
    {
        Conditions.Add(new(field, how, CloudJson.Write(value)));
        return this;
    }
}

public enum Compare { Equal, AtLeast, OneOf }

public sealed record RowCondition([MaxSize(MaxSize.Id)] string Field, Compare How, [MaxSize(50_000)] JsonElement Value);

public sealed record SortOrder([MaxSize(MaxSize.Id)] string Field, bool Descending);
