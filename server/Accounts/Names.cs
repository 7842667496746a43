namespace Velmora.Server;

/// <summary>
/// What players may be called. Names are seen as they are written: no letter in them is invisible, turns others around or buries
/// them. Nobody is called by a word that is banned in the chat, or as somebody else.
/// </summary>
sealed class Names(string data)
{
    readonly Lazy<BadWords> words = new(() => BadWords.Read(data));

    /// <returns>false: somebody else is called so, or nobody should be</returns>
    public async Task<bool> MayHave(Work work, string who, string name)
    {
        try { return name != "" && !await IsTaken(work, who, Check(name)); }
        catch (CloudException) { return false; }
    }

    public static async Task<bool> IsTaken(Work work, string who, string name) => await work.First<int>($"""
        select count(*) from (
            select owner from record where class = '{Account.Class}' and data->>'{nameof(Account.userName)}' = @name
            union all select owner from record where class = '{Person.Class}' and {Accounts.ByName} and data->>'{nameof(Person.nickname)}' = @name) called
        where owner <> @who
        """, new { name, who }) > 0;

    public string Check(string name)
    {
        Limits.Check(name, Limits.Nickname, "a name");
        if (PlayerName.Cut(name) != name) throw new CloudException(Refused.BadRequest, "this name is too long");
        if (words.Value.AreIn(name)) throw new CloudException(Refused.BadRequest, "nobody is called so");
        if (PlayerName.Fault(name) is { } fault) throw new CloudException(Refused.BadRequest, fault);
        return name;
    }
}
