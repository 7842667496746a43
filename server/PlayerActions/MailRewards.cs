namespace Velmora.Server;

/// <summary>Gives players the rewards in their mail, once each.</summary>
sealed class MailRewards(RowStore store, PlayerActions playerActions)
{
    public void RegisterHandlers(RequestDispatcher dispatcher) =>
        dispatcher.HandleChange<ClaimMailReward, ActionResult<Reward>>(async (accountId, claim, work) =>
    {
        await store.Lock<Account>(work, of: accountId);
        if (await store.Lock<PlayerMail>(work, claim.Id) is not { } row || row.Owner != accountId)
            throw new CloudException(CloudError.NotFound, "there is no such mail");
        var mail = row.As<PlayerMail>();
        if (mail.isReceive) throw new CloudException(CloudError.AlreadyDone, "the reward has been taken before");
        var reward = ClaimMailReward.GetReward(mail)
            ?? throw new CloudException(CloudError.NotAvailable, "the mail contains an unknown reward");
        await store.SaveFields(work, PlayerMail.Class, accountId, row,
            new Fields { [nameof(mail.isReceive)] = true, [nameof(mail.type)] = 1 });
        return await playerActions.Execute(work, accountId, nameof(ClaimMailReward), [],
            context => context.Grant(reward));
    });
}
