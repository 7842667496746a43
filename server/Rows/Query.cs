using System.Text.Json;
using System.Text.RegularExpressions;
using Dapper;

namespace Velmora.Server;

/// <summary>A player's search as a statement. Values are parameters, and fields have to look like fields.</summary>
sealed partial class Query
{
    const int Page = 1000;
    const string Owner = "userId";

    readonly Database database;
    readonly Rights rights;
    readonly string where, order;

    /// <param name="counts">He asks how many there are, and not for what is in them.</param>
    public Query(Database database, Search search, string who, bool counts = false)
    {
        this.database = database;
        rights = Rights.Of(search.Class);
        if (search.Conditions.Count > Limits.Conditions || search.Orders.Count > Limits.Conditions) throw Bad("these are too many conditions");
        if (!IsQuick(search, rights)) throw Bad($"every player has rows of {search.Class}: a search says whose userId it means");
        // It is one of our own names. As a parameter it would hide from the database which indexes fit.
        var conditions = new List<string> { $"class = '{search.Class}'" };
        Values.Add("who", who);
        // What belongs to nobody finds who knows its name. In a list of it would stand what players hide.
        if (!rights.IsGlobal && search.Conditions.All(static c => c.Field != Search.Id || c.How == Compare.AtLeast)) conditions.Add("owner <> ''");
        if (May(search, counts) is { } readers) conditions.Add($"(owner = @who{readers})");
        foreach (var condition in search.Conditions) conditions.Add(Text(condition, "p" + conditions.Count));
        where = string.Join(" and ", conditions);
        order = string.Concat(search.Orders.Select(o => $"{Number(o.Field)} {(o.Descending ? "desc nulls last" : "asc nulls last")}, "));
        if (order.Length == 0) order = "created, ";         // with the id alone a database may go through the whole class in its order
        // The newest of what came at once, too.
        order += rights.Ladder == null && search.Orders.Count > 0 && search.Orders[^1].Descending ? "id desc" : "id";
        Values.Add("limit", Math.Clamp(search.Limit ?? Page, 0, Page));
        Values.Add("skip", Math.Clamp(search.Skip, 0, Limits.Skipped));
    }

    DynamicParameters Values { get; } = new();

    public CommandDefinition Rows => Once($"{Stored.Where} {where} order by {order} limit @limit offset @skip");
    public CommandDefinition Count => Once($"select count(*) from record where {where}");

    /// <summary>Dapper keeps each text that has come twice, for as long as the server runs, and players can make up any number.</summary>
    CommandDefinition Once(string text) => new(text, Values, flags: CommandFlags.NoCache);

    /// <summary>Who reads a row beside its owner; null: everybody.</summary>
    string? May(Search search, bool counts)
    {
        var fields = search.Conditions.Select(static c => c.Field).Concat(search.Orders.Select(static o => o.Field));
        bool isSeen = rights.Shown is not { } shown || fields.All(field => shown.Contains(field) || !Column(field).StartsWith("data"));
        if (rights.Readers == Readers.Nobody || !isSeen) return "";
        // How many matches somebody has played everybody may know.
        bool isOpen = counts && rights.Readers == Readers.Everybody && fields.All(static field => field is Owner or nameof(PlayedMatch.isFinish));
        if (rights.Wish is not { } wish || isOpen) return rights.Readers == Readers.Everybody ? null : " or " + IsAmong(rights.Readers);
        Values.Add("yes", "true");
        return $"""
             or case when exists (select 1 from record wish where wish.class = '{Permissions.Class}' and wish.owner = record.owner and wish.slot = ''
                and wish.data->'{wish.Permission}' = {database.Json("@yes")}) then {IsAmong(wish.Readers)} else {IsAmong(rights.Readers)} end
            """;
    }

    static string IsAmong(Readers readers) => readers switch
    {
        Readers.Nobody => "1 = 0",
        Readers.Friends => $"exists (select 1 from record link where link.class = '{Friendship.Class}' and link.id = record.owner || ':' || @who)",
        _ => "1 = 1"
    };

    /// <summary>Nobody makes the database go through all players' rows, nor through all that hundreds of them have of a kind.</summary>
    static bool IsQuick(Search search, Rights rights) => rights.Readers == Readers.Nobody || rights.IsGlobal
        || search.Conditions.Any(c => c.How != Compare.AtLeast && (c.Field is Search.Id or Owner || c.Field == rights.FoundBy)
            && !(c is { Field: Owner, How: Compare.OneOf } && rights.Rows == Server.Rows.Many))
        || (search.Conditions.Count == 0 && rights.Ladder is { } ladder && search.Orders.All(o => o.Descending)
            && search.Orders.Select(o => o.Field).SequenceEqual(ladder));

    string Text(Condition condition, string name)
    {
        var value = condition.Value;
        if (condition.How == Compare.OneOf)
        {
            if (value.ValueKind != JsonValueKind.Array || value.EnumerateArray().Any(static one => one.ValueKind != JsonValueKind.String))
                throw Bad("a list of texts is missing");
            string[] all = CloudJson.Read<string[]>(value);
            return all.Length <= Limits.Listed ? $"{Column(condition.Field)} in {List(Values, name, all)}" : throw Bad("this list is too long");
        }
        if (value.ValueKind is JsonValueKind.True or JsonValueKind.False)
        {
            Values.Add(name, value.GetRawText());
            return Column(condition.Field).StartsWith("data") ? $"data->'{condition.Field}' = {database.Json("@" + name)}"
                : throw Bad("this is neither true nor false");
        }
        object given = value.ValueKind switch
        {
            JsonValueKind.String => value.GetString()!,
            JsonValueKind.Number => value.TryGetInt64(out long whole) ? whole : value.GetDouble(),
            _ => throw Bad("this can't be compared")
        };
        Values.Add(name, given);
        string field = given is string ? Column(condition.Field) : Number(condition.Field);
        return $"{field} {(condition.How == Compare.AtLeast ? ">=" : "=")} @{name}";
    }

    /// <summary>One parameter for each value, which every database understands.</summary>
    public static string List(DynamicParameters values, string name, IEnumerable<string> all)
    {
        var names = new List<string> { "null" };                    // also when there is nothing to look for
        foreach (string one in all)
        {
            names.Add($"@{name}_{names.Count}");
            values.Add(names[^1], one);
        }
        return $"({string.Join(", ", names)})";
    }

    /// <summary>In a ladder there are only numbers, and its index knows them by these words.</summary>
    string Number(string field)
    {
        string column = Column(field);
        return !column.StartsWith("data") ? column : rights.Ladder?.Contains(field) == true ? $"cast({column} as numeric)" : database.Number(field);
    }

    static string Column(string field) => field switch
    {
        Search.Id => "id",
        Search.CreatedAt => "created",
        Search.UpdatedAt => "updated",
        Owner => "owner",
        _ => Field().IsMatch(field) ? $"data->>'{field}'" : throw Bad("no field has such a name")
    };

    static CloudException Bad(string why) => new(Refused.BadRequest, why);

    [GeneratedRegex(@"^[A-Za-z][A-Za-z0-9_]{0,60}\z")] private static partial Regex Field();
}
