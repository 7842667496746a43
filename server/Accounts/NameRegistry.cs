namespace Velmora.Server;

/// <summary>
/// A nickname in use. Its row ID is a key that names have in common if they look alike. The rows are stored as
/// "_Wanted", which can't be changed any more.
/// </summary>
sealed record ReservedName : IRow { public static string Class => "_Wanted"; }

/// <summary>
/// The nicknames in use, and the rules for new ones. A name must look the way it is written, so characters
/// that are invisible, reverse the text or cover other characters are refused. Banned words and names that look like
/// another player's are refused, too.
/// </summary>
sealed class NameRegistry(RowStore store, string dataFolder)
{
    readonly Lazy<ProfanityFilter> profanityFilter = new(() => ProfanityFilter.ReadList(dataFolder));

    /// <summary>
    /// Returns whether another player has a name. Names that were chosen before lookalikes were forbidden have no
    /// <see cref="ReservedName"/>. They are compared with the new name and with its lookalike key, each in its own
    /// query. SQLite would read all players for a list of names.
    /// </summary>
    public static readonly string IsTakenSql = $"""
        select exists (select 1 from (
            select owner from record where class = '{ReservedName.Class}' and id = @lookalikeKey
            union all select owner from record where class = '{Account.Class}'
                and data->>'{nameof(Account.userName)}' = @name
            union all select owner from record where class = '{PlayerProfile.Class}'
                and lower(data->>'{nameof(PlayerProfile.nickname)}') = lower(@name)
            union all select owner from record where class = '{PlayerProfile.Class}'
                and lower(data->>'{nameof(PlayerProfile.nickname)}') = @lookalikeKey) holders
        where owner <> @accountId)
        """;

    /// <summary>
    /// Reserves a name. Concurrent requests for names that look the same wait for each other, and the first one gets
    /// it.
    /// </summary>
    /// <returns>False if another player has the name.</returns>
    public async Task<bool> Reserve(Transaction transaction, string accountId, string name)
    {
        string lookalikeKey = PlayerName.GetLookalikeKey(name);
        bool isNew = await store.Add(transaction, accountId, new ReservedName(), lookalikeKey) != null;
        if (await transaction.QueryFirst<bool>(IsTakenSql, new { name, lookalikeKey, accountId }))
        {
            if (isNew) await RowStore.Remove<ReservedName>(transaction, lookalikeKey);
            return false;
        }
        await Release(transaction, accountId, lookalikeKey);
        return true;
    }

    /// <summary>Releases all names that the player has reserved, except the one with this lookalike key.</summary>
    public static Task<int> Release(Transaction transaction, string accountId, string lookalikeKey = "") =>
        transaction.Execute($"""
            delete from record
            where class = '{ReservedName.Class}' and owner = @accountId and id <> @lookalikeKey
            """, new { accountId, lookalikeKey });

    /// <summary>Reserves the name that the player has on a platform, so that it becomes their nickname.</summary>
    /// <returns>False if the name is invalid or taken.</returns>
    public async Task<bool> TryReserve(Transaction transaction, string accountId, string name)
    {
        try { return name != "" && await Reserve(transaction, accountId, Validate(name)); }
        catch (CloudException) { return false; }
    }

    public string Validate(string name)
    {
        Limits.CheckText(name, Limits.MaxNicknameLength, "a name");
        if (PlayerName.Truncate(name) != name) throw new CloudException(CloudError.BadRequest, "this name is too long");
        if (profanityFilter.Value.HasBannedWord(name))
            throw new CloudException(CloudError.BadRequest, "this name contains a banned word");
        if (PlayerName.FindProblem(name) is { } error) throw new CloudException(CloudError.BadRequest, error);
        return name;
    }
}
