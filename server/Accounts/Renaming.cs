using Dapper;

namespace Velmora.Server;

/// <summary>The service that renames players. A new name must be free, and changes everywhere at once.</summary>
sealed class Renaming(Database database, RowStore store, Deeds deeds, Players players, Names names)
{
    public void Open(Desk desk)
    {
        desk.Answers<IsNameTaken, bool>((who, ask) => database.Read(
            async c => await c.ExecuteScalarAsync<int>(Names.Others, new { name = ask.Name, look = PlayerName.Look(ask.Name), who }) > 0));
        desk.Changes<Rename, Done<bool>>(async (who, rename, work) =>
        {
            if (!PlayerName.IsReadable(names.Check(rename.Name))) throw new CloudException(Refused.BadRequest, "this name isn't readable");
            await store.Lock<Account>(work, of: who);
            if (!await names.Take(work, who, rename.Name)) throw new CloudException(Refused.Already, "another player has this name");
            var done = await deeds.Do(work, who, nameof(Rename), Rename.Classes, rename.Do);
            await players.Rename(work, who, rename.Name);
            return done;
        });
    }
}
