namespace Velmora.Server;

/// <summary>Somebody is just getting this name.</summary>
sealed record WantedName : IRow { public static string Class => "_Wanted"; }

/// <summary>Gives players another name: one that nobody else has, everywhere at once.</summary>
sealed class Renaming(RowStore store, Deeds deeds, Players players, Names names)
{
    public void Open(Desk desk) => desk.Changes<Rename, Done<bool>>(async (who, rename, work) =>
    {
        if (!PlayerName.IsReadable(names.Check(rename.Name))) throw new CloudException(Refused.BadRequest, "nobody can read this name");
        // Who wants the same one at this moment waits here, and finds it taken.
        await store.Add(work, who, new WantedName(), rename.Name);
        await RowStore.Remove<WantedName>(work, rename.Name);
        await store.Lock<Account>(work, of: who);
        if (await Names.IsTaken(work, who, rename.Name)) throw new CloudException(Refused.Already, "somebody is called so");
        var done = await deeds.Do(work, who, nameof(Rename), Rename.Classes, rename.Do);
        await players.Rename(work, who, rename.Name);
        return done;
    });
}
