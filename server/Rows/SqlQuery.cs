using System.Text.Json;
using System.Text.RegularExpressions;
using Dapper;

namespace Velmora.Server;

/// <summary>Translates a client's search into SQL. Values become parameters, and field names are checked.</summary>
sealed partial class SqlQuery
{
    const int Page = 1000;
    const string Owner = "userId";

    readonly Database database;
    readonly RowPolicy rights;
    readonly string where, order;

    /// <param name="counts">whether the client only asks for the number of rows</param>
    public SqlQuery(Database database, RowQuery search, string accountId, bool counts = false)
    {
        this.database = database;
        rights = RowPolicy.Require(search.Class);
        if (search.Conditions.Count > Limits.MaxConditions || search.Orders.Count > Limits.MaxConditions)
            throw CreateError("too many conditions");
        if (!IsIndexed(search, rights))
            throw CreateError($"a search for {search.Class} must name a userId, because every player has such rows");
        // The class is one of our own names. If it were a parameter, the database couldn't tell which indexes fit.
        var conditions = new List<string> { $"class = '{search.Class}'" };
        Values.Add("who", accountId);
        // Rows without an owner are only found by their ID. A list of them could show what players hide.
        bool isById = search.Conditions.Any(static c => c.Field == RowQuery.Id && c.How != Compare.AtLeast);
        if (!rights.IsGlobal && !isById) conditions.Add("owner <> ''");
        if (ReadableByOthers(search, counts) is { } readers) conditions.Add($"(owner = @who{readers})");
        foreach (var condition in search.Conditions) conditions.Add(Text(condition, "p" + conditions.Count));
        where = string.Join(" and ", conditions);
        order = string.Concat(search.Orders.Select(o =>
            $"{Number(o.Field)} {(o.Descending ? "desc" : "asc")} nulls last, "));
        if (order.Length == 0) order = "created, ";         // ordered by ID alone, some databases scan the whole class
        // In a descending order, rows with equal values also come newest first.
        bool isNewestFirst = rights.SortFields == null && search.Orders.Count > 0 && search.Orders[^1].Descending;
        order += isNewestFirst ? "id desc" : "id";
        Values.Add("limit", Math.Clamp(search.Limit ?? Page, 0, Page));
        Values.Add("skip", Math.Clamp(search.Skip, 0, Limits.MaxSearchOffset));
    }

    DynamicParameters Values { get; } = new();

    public CommandDefinition Rows =>
        Uncached($"{StoredRow.SelectWhere} {where} order by {order} limit @limit offset @skip");
    public CommandDefinition Count => Uncached($"select count(*) from record where {where}");

    /// <summary>
    /// Returns a command that Dapper doesn't cache. Its cache keeps texts for as long as the server runs, and clients
    /// can make up any number of them.
    /// </summary>
    CommandDefinition Uncached(string text) => new(text, Values, flags: CommandFlags.NoCache);

    /// <summary>Returns the condition under which other players can read a row; null if everybody can.</summary>
    string? ReadableByOthers(RowQuery search, bool counts)
    {
        var fields = search.Conditions.Select(static c => c.Field).Concat(search.Orders.Select(static o => o.Field));
        bool isSeen = rights.PublicFields is not { } shown
            || fields.All(field => shown.Contains(field) || !Column(field).StartsWith("data"));
        if (rights.Readers == Readers.Nobody || !isSeen) return "";
        // Everybody may know how many matches a player has played.
        bool isOpen = counts && rights.Readers == Readers.Everybody
            && fields.All(static field => field is Owner or nameof(MatchHistoryEntry.isFinish));
        if (rights.VisibilityOverride is not { } wish || isOpen)
            return rights.Readers == Readers.Everybody ? null : " or " + IsReaderSql(rights.Readers);
        Values.Add("yes", "true");
        return $"""
             or case when exists (select 1 from record wish
                where wish.class = '{PrivacySettings.Class}' and wish.owner = record.owner and wish.slot = ''
                    and wish.data->'{wish.Permission}' = {database.JsonParameter("@yes")})
                then {IsReaderSql(wish.Readers)} else {IsReaderSql(rights.Readers)} end
            """;
    }

    static string IsReaderSql(Readers readers) => readers switch
    {
        Readers.Nobody => "1 = 0",
        Readers.Friends => $"""
            exists (select 1 from record link
                where link.class = '{Friendship.Class}' and link.id = record.owner || ':' || @who)
            """,
        _ => "1 = 1"
    };

    /// <summary>
    /// Returns whether the search is cheap. Clients can't make the database scan the rows of all players, nor many rows
    /// of hundreds of players.
    /// </summary>
    static bool IsIndexed(RowQuery search, RowPolicy policy)
    {
        if (policy.Readers == Readers.Nobody || policy.IsGlobal || search.Conditions.Any(IsSelective)) return true;
        return search.Conditions.Count == 0 && policy.SortFields is { } ladder && search.Orders.All(o => o.Descending)
            && search.Orders.Select(o => o.Field).SequenceEqual(ladder);

        bool IsSelective(RowCondition condition)
        {
            if (condition.How == Compare.AtLeast) return false;
            if (condition.Field is not (RowQuery.Id or Owner) && condition.Field != policy.SearchField) return false;
            bool isListOfOwners = condition is { Field: Owner, How: Compare.OneOf };
            return !isListOfOwners || policy.Cardinality != RowCardinality.Many;
        }
    }

    string Text(RowCondition condition, string name)
    {
        var value = condition.Value;
        if (condition.How == Compare.OneOf)
        {
            if (value.ValueKind != JsonValueKind.Array
                || value.EnumerateArray().Any(static element => element.ValueKind != JsonValueKind.String))
                throw CreateError("the value must be a list of texts");
            string[] texts = CloudJson.Read<string[]>(value);
            if (texts.Length > Limits.MaxSearchValues) throw CreateError("the list is too long");
            return $"{Column(condition.Field)} in {AddInClause(Values, name, texts)}";
        }
        if (value.ValueKind is JsonValueKind.True or JsonValueKind.False)
        {
            Values.Add(name, value.GetRawText());
            if (!Column(condition.Field).StartsWith("data"))
                throw CreateError($"{condition.Field} can't be true or false");
            return $"data->'{condition.Field}' = {database.JsonParameter("@" + name)}";
        }
        object given = value.ValueKind switch
        {
            JsonValueKind.String => value.GetString()!,
            JsonValueKind.Number => value.TryGetInt64(out long whole) ? whole : value.GetDouble(),
            _ => throw CreateError("values of this type can't be compared")
        };
        Values.Add(name, given);
        string field = given is string ? Column(condition.Field) : Number(condition.Field);
        return $"{field} {(condition.How == Compare.AtLeast ? ">=" : "=")} @{name}";
    }

    /// <summary>
    /// Adds a parameter for each value, because some databases don't accept a list as one, and returns the SQL list.
    /// </summary>
    public static string AddInClause(DynamicParameters values, string name, IEnumerable<string> all)
    {
        var names = new List<string> { "null" };                    // keeps the SQL list valid if there are no values
        foreach (string one in all)
        {
            names.Add($"@{name}_{names.Count}");
            values.Add(names[^1], one);
        }
        return $"({string.Join(", ", names)})";
    }

    /// <summary>
    /// Returns the SQL for a number. Ladder fields contain only numbers, and need exactly the expression of their
    /// index.
    /// </summary>
    string Number(string field)
    {
        string column = Column(field);
        if (!column.StartsWith("data")) return column;
        return rights.SortFields?.Contains(field) == true ? $"cast({column} as numeric)" : database.NumberSql(field);
    }

    static string Column(string field) => field switch
    {
        RowQuery.Id => "id",
        RowQuery.CreatedAt => "created",
        RowQuery.UpdatedAt => "updated",
        Owner => "owner",
        _ => Field().IsMatch(field) ? $"data->>'{field}'" : throw CreateError("this isn't a valid field name")
    };

    static CloudException CreateError(string reason) => new(CloudError.BadRequest, reason);

    [GeneratedRegex(@"^[A-Za-z][A-Za-z0-9_]{0,60}\z")] private static partial Regex Field();
}
