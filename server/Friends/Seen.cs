namespace Velmora.Server;

/// <summary>A player as friends see them: the account, the online status and what the player shows to friends.</summary>
sealed record Seen(string Class, string Id, string Owner, long Created, long Updated, string Data, long? Online, long? Changed, string? Keys)
    : Stored(Class, Id, Owner, Created, Updated, Data)
{
    /// <summary>SQL that selects a player from a row with the alias "other".</summary>
    public const string Him = "select other.class, other.id, other.owner, other.created, other.updated, other.data, said.online, said.changed, said.keys",
        Said = "left join presence said on said.account = other.id";

    /// <summary>The beginning of a query for all players.</summary>
    public static readonly string Anybody = $"{Him} from record other {Said} where other.class = '{Person.Class}'";

    public FriendRecord At(long now) => new(Accounts.AsUser(this), Online == 1, Keys != null ? Presences.Told(Online == 1, Changed ?? 0, Keys, now) : []);
}
