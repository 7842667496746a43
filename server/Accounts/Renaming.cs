/*
 * Answers whether a name is taken by counting its other holders, and renames a player in ordered
 * steps: validation, lock, reservation, player action, connected players. A step that throws keeps
 * the later ones from running.
 */
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The service that renames players. The new name must be free. Everything that shows the player's name changes at
/// once.
/// </summary>
sealed class Renaming(Database database, RowStore store, PlayerActions playerActions, ConnectedPlayers players,
    NameRegistry names)
{
    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<IsNameTaken, bool>((accountId, ask) => database.Read(async connection =>
        {
            int otherCount = await connection.ExecuteScalarAsync<int>(NameRegistry.CountOthersSql,
                new { name = ask.Name, lookalikeKey = PlayerName.GetLookalikeKey(ask.Name), accountId });
            return otherCount > 0;
        }));
        dispatcher.HandleChange<Rename, ActionResult<bool>>(async (accountId, rename, work) =>
        {
            // Validate throws if the name breaks a rule and otherwise returns it unchanged, so
            // IsReadable only judges names that have passed.
            if (!PlayerName.IsReadable(names.Validate(rename.Name)))
                throw new CloudException(CloudError.BadRequest, "this name isn't readable");
            await store.Lock<Account>(work, owner: accountId);
            // False means that Reserve has already removed any row it added for this name, and
            // that the player's earlier reservation is still there.
            bool isReserved = await names.Reserve(work, accountId, rename.Name);
            if (!isReserved) throw new CloudException(CloudError.AlreadyDone, "another player has this name");
            var result = await playerActions.Execute(work, accountId, nameof(Rename), Rename.Classes,
                rename.Apply);
            await players.Rename(work, accountId, rename.Name);
            return result;
        });
    }
}
