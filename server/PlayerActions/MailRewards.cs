namespace Velmora.Server;

/// <summary>The service that hands out the rewards in players' mail, once each.</summary>
sealed class MailRewards(RowStore store, PlayerActions playerActions)
{
    public void RegisterHandlers(RequestDispatcher dispatcher) =>
        dispatcher.HandleChange<ClaimMailReward, ActionResult<Reward>>(async (accountId, take, work) =>
    {
        await store.Lock<Account>(work, of: accountId);
        if (await store.Lock<PlayerMail>(work, take.Id) is not { } row || row.Owner != accountId)
            throw new CloudException(CloudError.NotFound, "there is no such mail");
        var letter = row.As<PlayerMail>();
        if (letter.isReceive) throw new CloudException(CloudError.AlreadyDone, "the reward has been taken before");
        var gift = ClaimMailReward.GetReward(letter) ?? throw new CloudException(CloudError.NotAvailable, "the mail contains an unknown reward");
        await store.SaveFields(work, PlayerMail.Class, accountId, row, new Fields { [nameof(letter.isReceive)] = true, [nameof(letter.type)] = 1 });
        return await playerActions.Execute(work, accountId, nameof(ClaimMailReward), [], context => context.Grant(gift));
    });
}
