namespace Velmora.Server;

/// <summary>A nickname in use. Names that look alike share the same row ID. The class name is historical.</summary>
sealed record TakenName : IRow { public static string Class => "_Wanted"; }

/// <summary>
/// Rules for nicknames. A name must look the way it is written, so characters that are invisible, reverse the text or cover others are
/// refused. So are banned words, and names that look like another player's.
/// </summary>
sealed class Names(RowStore store, string data)
{
    readonly Lazy<BadWords> words = new(() => BadWords.Read(data));

    /// <summary>Counts other players with the name. Names from before this rule stay valid, and are only compared regardless of case.</summary>
    public static readonly string Others = $"""
        select count(*) from (
            select owner from record where class = '{TakenName.Class}' and id = @look
            union all select owner from record where class = '{Account.Class}' and data->>'{nameof(Account.userName)}' = @name
            union all select owner from record where class = '{Person.Class}' and lower(data->>'{nameof(Person.nickname)}') in (lower(@name), @look)) called
        where owner <> @who
        """;

    /// <summary>Reserves a name. Concurrent requests for names that look the same wait for each other, and the first one gets it.</summary>
    /// <returns>False if another player has the name.</returns>
    public async Task<bool> Take(Work work, string who, string name)
    {
        string look = PlayerName.Look(name);
        bool isNew = await store.Add(work, who, new TakenName(), look) != null;
        if (await work.First<int>(Others, new { name, look, who }) > 0)
        {
            if (isNew) await RowStore.Remove<TakenName>(work, look);
            return false;
        }
        await Leave(work, who, look);
        return true;
    }

    /// <summary>Releases all names that the player has reserved, except this one.</summary>
    public static Task<int> Leave(Work work, string who, string look = "") =>
        work.Execute($"delete from record where class = '{TakenName.Class}' and owner = @who and id <> @look", new { who, look });

    /// <summary>Reserves the name that a platform knows the player by.</summary>
    /// <returns>False if the name is invalid or taken.</returns>
    public async Task<bool> MayTake(Work work, string who, string name)
    {
        try { return name != "" && await Take(work, who, Check(name)); }
        catch (CloudException) { return false; }
    }

    public string Check(string name)
    {
        Limits.Check(name, Limits.Nickname, "a name");
        if (PlayerName.Cut(name) != name) throw new CloudException(Refused.BadRequest, "this name is too long");
        if (words.Value.AreIn(name)) throw new CloudException(Refused.BadRequest, "this name contains a banned word");
        if (PlayerName.Fault(name) is { } fault) throw new CloudException(Refused.BadRequest, fault);
        return name;
    }
}
