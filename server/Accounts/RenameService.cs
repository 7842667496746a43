/*
 * Registers two handlers: one only looks a name up, the other changes it within a single
 * transaction. The lookup reserves nothing, so a name that it calls free can be gone when the
 * rename arrives. The rename reserves the name before it runs the player action, and calls
 * players.Rename last.
 */
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The service that renames players. The new name must be free. Everything that shows the player's name changes at
/// once.
/// </summary>
sealed class RenameService(Database database, RowStore store, PlayerActions playerActions, ConnectedPlayers players,
    NameRegistry names)
{
    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        // The query skips rows that accountId owns, so a name that only the caller holds counts as
        // free.
        dispatcher.Handle<IsNameTaken, bool>((accountId, request) => database.Read(connection =>
            connection.ExecuteScalarAsync<bool>(NameRegistry.IsTakenSql,
                new { name = request.Name, lookalikeKey = PlayerName.GetLookalikeKey(request.Name), accountId })));
        dispatcher.HandleChange<Rename, ActionResult<bool>>(async (accountId, request, transaction) =>
        {
            if (!PlayerName.IsReadable(names.Validate(request.Name)))
                throw new CloudException(CloudError.BadRequest, "this name isn't readable");
            await store.Lock<Account>(transaction, owner: accountId);
            // Reserve also deletes the account's reservations under other lookalike keys, which
            // frees the old name in the same transaction.
            bool isReserved = await names.Reserve(transaction, accountId, request.Name);
            if (!isReserved) throw new CloudException(CloudError.AlreadyDone, "another player has this name");
            var result = await playerActions.Execute(transaction, accountId, nameof(Rename), Rename.Classes,
                request.Apply);
            players.Rename(transaction, accountId, request.Name);
            return result;
        });
    }
}
