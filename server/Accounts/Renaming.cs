namespace Velmora.Server;

/// <summary>Gives players another name: one that nobody else has, everywhere at once.</summary>
sealed class Renaming(Records records, Deeds deeds)
{
    public void Open(Desk desk) => desk.Changes<Rename, Done<bool>>(async (who, rename, work) =>
    {
        string name = Names.Check(rename.Name);
        await records.Lock(work, Books.AccountClass, null, who);
        if (await work.First<int>("select count(*) from record where class = 'UserForm' and data->>'userName' = @name and owner <> @who", new { name, who }) > 0)
            throw new CloudException(Refused.Already, "somebody is called so");
        return await deeds.Do(work, who, nameof(Rename), Rename.Classes, rename.Do);
    });
}
