namespace Velmora.Server;

/// <summary>Somebody has taken a name. The row's id is what it looks like; its kind is called after those who only wanted one.</summary>
sealed record TakenName : IRow { public static string Class => "_Wanted"; }

/// <summary>
/// What players may be called. Names are seen as they are written: no letter in them is invisible, turns others around or buries
/// them. Nobody is called by a word that is banned in the chat, or as somebody else.
/// </summary>
sealed class Names(RowStore store, string data)
{
    readonly Lazy<BadWords> words = new(() => BadWords.Read(data));

    /// <summary>Names from before stay, and count as they are written, in capitals or not.</summary>
    public static readonly string Others = $"""
        select count(*) from (
            select owner from record where class = '{TakenName.Class}' and id = @look
            union all select owner from record where class = '{Account.Class}' and data->>'{nameof(Account.userName)}' = @name
            union all select owner from record where class = '{Person.Class}' and lower(data->>'{nameof(Person.nickname)}') in (lower(@name), @look)) called
        where owner <> @who
        """;

    /// <summary>Who wants one that looks the same at this moment waits here, and finds it taken.</summary>
    /// <returns>false: somebody else is called so</returns>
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

    /// <summary>All that he has taken but this one.</summary>
    public static Task<int> Leave(Work work, string who, string look = "") =>
        work.Execute($"delete from record where class = '{TakenName.Class}' and owner = @who and id <> @look", new { who, look });

    /// <returns>whether he may have the name that another service knows him by</returns>
    public async Task<bool> MayTake(Work work, string who, string name)
    {
        try { return name != "" && await Take(work, who, Check(name)); }
        catch (CloudException) { return false; }
    }

    public string Check(string name)
    {
        Limits.Check(name, Limits.Nickname, "a name");
        if (PlayerName.Cut(name) != name) throw new CloudException(Refused.BadRequest, "this name is too long");
        if (words.Value.AreIn(name)) throw new CloudException(Refused.BadRequest, "nobody is called so");
        if (PlayerName.Fault(name) is { } fault) throw new CloudException(Refused.BadRequest, fault);
        return name;
    }
}
