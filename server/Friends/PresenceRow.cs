namespace Velmora.Server;

/// <summary>
/// A player as friends see them: the account, the online status and what the player shows to friends.
/// </summary>
sealed record PresenceRow(string Class, string Id, string Owner, long Created, long Updated, string Data,
    long? Online, long? Changed, string? Keys)
    : StoredRow(Class, Id, Owner, Created, Updated, Data)
{
    /// <summary>SQL that selects a player from a row with the alias "other".</summary>
    public const string SelectPlayerSql =
        "select other.class, other.id, other.owner, other.created, other.updated, other.data, "
            + "state.online, state.changed, state.keys",
        JoinPresenceSql = "left join presence state on state.account = other.id";

    /// <summary>The beginning of a query for all players.</summary>
    public static readonly string SelectAllPlayersSql =
        $"{SelectPlayerSql} from record other {JoinPresenceSql} where other.class = '{PlayerProfile.Class}'";

    public FriendRecord ToFriendRecord(long now) =>
        new(Accounts.ToUser(this), Online == 1,
            Keys != null ? Presences.GetVisibleEntries(Online == 1, Changed ?? 0, Keys, now) : []);
}
