using Velmora.Client.Rewards;

namespace Velmora.Client.Social;

/// <summary>The rewards that were claimed together: coins and vouchers, heroes and skins.</summary>
public sealed record ClaimedRewards(List<Reward> Money, List<Mail> HeroesAndSkins)
{
    public bool IsEmpty => Money.Count + HeroesAndSkins.Count == 0;

    /// <summary>The outcome of the last claim that failed.</summary>
    public Outcome Failure { get; set; }
}

/// <summary>
/// The player's mails, unread ones first. The server saves a reward together with the mark that it has been claimed, so
/// the client can repeat a claim that has failed. Only one reward is claimed at a time.
/// </summary>
public sealed class MailBox(Action<LocalizedText> showMessage)
{
    readonly HashSet<string> removedIds = [];
    Task currentClaim = Task.CompletedTask;

    public List<Mail> Mails { get; private set; } = [];
    public bool HasRewards => Mails.Exists(static mail => mail is { HasUnclaimedReward: true, IsKnown: true });

    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>Whether the mails have been loaded at least once.</summary>
    public bool IsKnown { get; private set; }

    /// <summary>
    /// Loads the mails. If the server doesn't respond, the mails stay as they are. Mails that the player opens, claims
    /// or deletes during the load keep that state.
    /// </summary>
    /// <returns>null if the mails have never been loaded</returns>
    public async Task<List<Mail>?> Load()
    {
        if (await Store.GetMail(isNewMail: false) is not { } rows) return IsKnown ? Mails : null;
        IsKnown = true;
        Mails = [.. rows.Where(row => !removedIds.Contains(row.Id))
            .Select(row => MergeState(Mails.Find(mail => mail.Id == row.Id), new(row)))];
        Sort();
        return Mails;
    }

    /// <summary>Returns the mail with what the player has done with it before and during the load.</summary>
    static Mail MergeState(Mail? oldMail, Mail loadedMail)
    {
        if (oldMail == null) return loadedMail;
        if (oldMail.IsOpen && !loadedMail.IsOpen)
            SendOpened(loadedMail);           // the request was lost, so send it again
        oldMail.IsOpen |= loadedMail.IsOpen;
        oldMail.IsReceived |= loadedMail.IsReceived;
        return oldMail;
    }

    public void Sort() =>
        Mails = [.. Mails.OrderBy(static mail => mail.IsOpen).ThenByDescending(static mail => mail.Time)];

    public void Open(Mail mail)
    {
        if (!mail.IsOpen) SendOpened(mail);
        mail.IsOpen = true;
        Sort();
    }

    static void SendOpened(Mail mail) => _ = Cloud.RunAndLogErrors(() => Store.SetMailType(PlayerMail.Opened, mail.Id));

    /// <summary>Deletes mails on the server, and then from the list.</summary>
    public async Task Remove(params Mail[] mails)
    {
        await Store.SetMailType(PlayerMail.Deleted, [.. mails.Select(static mail => mail.Id)]);
        removedIds.UnionWith(mails.Select(static mail => mail.Id));
        Mails.RemoveAll(mails.Contains);
    }

    public Task<ClaimedRewards> Claim(IReadOnlyList<Mail> mails)
    {
        var claim = ClaimAfter(currentClaim, [.. mails]);
        currentClaim = claim;
        return claim;
    }

    async Task<ClaimedRewards> ClaimAfter(Task previousClaim, Mail[] mails)
    {
        await previousClaim.ConfigureAwait(
            ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        var claimedRewards = new ClaimedRewards([], []);
        foreach (var mail in mails)
        {
            if (!mail.HasUnclaimedReward) continue;
            if (mail.IsKnown) await Claim(mail, claimedRewards);
            else Engine.Log.Error(
                $"Unknown reward \"{mail.Reward}\" in mail {mail.Id}: a newer version of the client may know it");
        }
        Sort();
        return claimedRewards;
    }

    async Task Claim(Mail mail, ClaimedRewards claimedRewards)
    {
        var (outcome, reward) = await Store.Execute(new ClaimMailReward(mail.Id));
        if (outcome is not (Outcome.Done or Outcome.AlreadyDone))
        {
            claimedRewards.Failure = outcome;
            return;
        }
        mail.IsReceived = true;
        mail.IsOpen = true;
        if (outcome == Outcome.AlreadyDone) return;                 // the player has claimed it on another device
        if (reward!.IsHeroOrSkin) claimedRewards.HeroesAndSkins.Add(mail);
        else claimedRewards.Money.Add(reward);
        // The player may have got coins instead of a hero or skin that they already had.
        if (!reward.IsHeroOrSkin && !mail.IsMoney)
            showMessage(RewardTexts.GetMessage(RewardHeroInfo.Of(mail.Reward)!, RewardInfo.Of(reward)));
    }
}
