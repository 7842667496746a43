/*
 * Handles two requests about a player's own mails, in the transaction that the dispatcher passes
 * in. Both reach a mail through FindOwnMail, which locks its row before comparing the owner. A
 * claim then marks the mail as taken and lets PlayerActions.Execute grant the reward in the same
 * transaction.
 */
namespace Velmora.Server;

/// <summary>Marks players' mails as opened or deleted, and gives players the rewards in them, each once.</summary>
sealed class MailRewards(RowStore store, PlayerActions playerActions)
{
    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.HandleChange<ClaimMailReward, ActionResult<Reward>>(Claim);
        dispatcher.HandleChange<SetMailType, int>(async (accountId, request, transaction) =>
        {
            // The type says whether a mail is new, opened or deleted.
            if (request.Type is not (PlayerMail.New or PlayerMail.Opened or PlayerMail.Deleted))
                throw new CloudException(CloudError.BadRequest, "a mail can only be new, opened or deleted");
            int changedCount = 0;
            // Lock the mails always in the same order, to prevent deadlocks.
            foreach (string id in request.Mails.Distinct().Order(StringComparer.Ordinal))
            {
                // Unknown mails and those of others are skipped without an error. For the ids a,
                // a, b, where b belongs to somebody else, the result is 1.
                if (await FindOwnMail(transaction, accountId, id) is not { } mail) continue;
                await store.SaveFields(transaction, PlayerMail.Class, accountId, mail,
                    new Fields { [nameof(PlayerMail.type)] = request.Type });
                changedCount++;
            }
            return changedCount;
        });
    }

    async Task<StoredRow?> FindOwnMail(Transaction transaction, string accountId, string id) =>
        await store.Lock<PlayerMail>(transaction, id) is { } mail && mail.Owner == accountId ? mail : null;

    async Task<ActionResult<Reward>> Claim(string accountId, ClaimMailReward request, Transaction transaction)
    {
        // Execute also locks the account before other rows. Taking it before the mail keeps that
        // order and makes a player's claims wait for each other.
        await store.Lock<Account>(transaction, owner: accountId);
        var row = await FindOwnMail(transaction, accountId, request.Id)
            ?? throw new CloudException(CloudError.NotFound, "there is no such mail");
        var mail = row.As<PlayerMail>();
        // The row is locked, so the second of two simultaneous claims sees the mark of the first.
        if (mail.isReceive) throw new CloudException(CloudError.AlreadyDone, "the reward has been taken before");
        var reward = ClaimMailReward.GetReward(mail)
            ?? throw new CloudException(CloudError.NotAvailable, "the mail contains an unknown reward");
        await store.SaveFields(transaction, PlayerMail.Class, accountId, row,
            new Fields { [nameof(mail.isReceive)] = true, [nameof(mail.type)] = PlayerMail.Opened });
        // With an empty list, the rule only gets the rows that Execute adds itself: the account
        // and the prices.
        return await playerActions.Execute(transaction, accountId, nameof(ClaimMailReward), [],
            context => context.Grant(reward));
    }
}
