namespace Velmora.Server;

/// <summary>Gives players another name: one that nobody else has, everywhere at once.</summary>
sealed class Renaming(RowStore store, Deeds deeds, Players players, Names names)
{
    const string Wanted = "_Wanted";

    public void Open(Desk desk) => desk.Changes<Rename, Done<bool>>(async (who, rename, work) =>
    {
        if (!PlayerName.IsReadable(names.Check(rename.Name))) throw new CloudException(Refused.BadRequest, "nobody can read this name");
        // Who wants the same one at this moment waits here, and finds it taken.
        await store.Insert(work, Wanted, rename.Name, who, [], isOnly: false);
        await work.Execute("delete from record where class = '_Wanted' and id = @Name", new { rename.Name });
        await store.Lock(work, Account.Class, null, who);
        if (await Names.IsTaken(work, who, rename.Name)) throw new CloudException(Refused.Already, "somebody is called so");
        var done = await deeds.Do(work, who, nameof(Rename), Rename.Classes, rename.Do);
        await players.Rename(work, who, rename.Name);
        return done;
    });
}
