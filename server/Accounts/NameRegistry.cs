namespace Velmora.Server;

/// <summary>A nickname in use. Names that look alike share the same row ID. The class name is historical.</summary>
sealed record ReservedName : IRow { public static string Class => "_Wanted"; }

/// <summary>
/// Rules for nicknames. A name must look the way it is written, so characters that are invisible, reverse the text or
/// cover other characters are refused. Banned words and names that look like another player's are refused, too.
/// </summary>
sealed class NameRegistry(RowStore store, string dataFolder)
{
    readonly Lazy<ProfanityFilter> profanityFilter = new(() => ProfanityFilter.Read(dataFolder));

    /// <summary>
    /// Counts the other players with a name. Names without a <see cref="ReservedName"/> are older than the rule against
    /// lookalikes. They stay valid, and are only compared regardless of case.
    /// </summary>
    public static readonly string CountOthersSql = $"""
        select count(*) from (
            select owner from record where class = '{ReservedName.Class}' and id = @look
            union all select owner from record where class = '{Account.Class}'
                and data->>'{nameof(Account.userName)}' = @name
            union all select owner from record where class = '{PlayerProfile.Class}'
                and lower(data->>'{nameof(PlayerProfile.nickname)}') in (lower(@name), @look)) called
        where owner <> @who
        """;

    /// <summary>
    /// Reserves a name. Concurrent requests for names that look the same wait for each other, and the first one gets
    /// it.
    /// </summary>
    /// <returns>False if another player has the name.</returns>
    public async Task<bool> Reserve(UnitOfWork work, string accountId, string name)
    {
        string look = PlayerName.GetLookalikeKey(name);
        bool isNew = await store.Add(work, accountId, new ReservedName(), look) != null;
        if (await work.QueryFirst<int>(CountOthersSql, new { name, look, who = accountId }) > 0)
        {
            if (isNew) await RowStore.Remove<ReservedName>(work, look);
            return false;
        }
        await Release(work, accountId, look);
        return true;
    }

    /// <summary>Releases all names that the player has reserved, except the one with this lookalike key.</summary>
    public static Task<int> Release(UnitOfWork work, string accountId, string look = "") =>
        work.Execute($"delete from record where class = '{ReservedName.Class}' and owner = @who and id <> @look",
            new { who = accountId, look });

    /// <summary>Reserves the name that a platform knows the player by.</summary>
    /// <returns>False if the name is invalid or taken.</returns>
    public async Task<bool> TryReserve(UnitOfWork work, string accountId, string name)
    {
        try { return name != "" && await Reserve(work, accountId, Validate(name)); }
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
