using Velmora.Client.Rewards;

namespace Velmora.Client.Social;

/// <summary>What was taken out of letters at once: coins and vouchers, and heroes or skins.</summary>
public sealed record Received(List<Gift> Money, List<Mail> Unlocked)
{
    public bool IsEmpty => Money.Count + Unlocked.Count == 0;

    /// <summary>What became of the last one that couldn't be taken.</summary>
    public Outcome Failure { get; set; }
}

/// <summary>
/// The player's letters, the unread ones first. A gift and the mark that it was taken are written together, or not at all;
/// what failed can be taken again. One thing is taken at a time.
/// </summary>
public sealed class MailBox(Action<Sentence> say)
{
    readonly HashSet<string> removed = [];
    Task taking = Task.CompletedTask;

    public List<Mail> Mails { get; private set; } = [];
    public bool HasRewards => Mails.Exists(static mail => mail is { IsWaiting: true, IsKnown: true });

    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>The server has told once what there is.</summary>
    public bool IsKnown { get; private set; }

    /// <summary>Without an answer the letters stay as they are, and what was done to one while they were read holds.</summary>
    /// <returns>null: nobody knows whether there are any</returns>
    public async Task<List<Mail>?> Load()
    {
        if (await Store.GetMail(isNewMail: false) is not { } rows) return IsKnown ? Mails : null;
        IsKnown = true;
        Mails = [.. rows.Where(row => !removed.Contains(row.Id)).Select(row => Update(Mails.Find(mail => mail.Id == row.Id), new(row)))];
        Sort();
        return Mails;
    }

    static Mail Update(Mail? known, Mail read)
    {
        if (known == null) return read;
        if (known.IsOpen && !read.IsOpen) TellOpen(read);           // that was lost on the way
        known.IsOpen |= read.IsOpen;
        known.IsReceived |= read.IsReceived;
        return known;
    }

    public void Sort() => Mails = [.. Mails.OrderBy(static mail => mail.IsOpen).ThenByDescending(static mail => mail.Time)];

    public void Open(Mail mail)
    {
        if (!mail.IsOpen) TellOpen(mail);
        mail.IsOpen = true;
        Sort();
    }

    static void TellOpen(Mail mail) => _ = Cloud.Alone(() => Store.SetMailType(TapDataStorage.OpenedMail, mail.Id));

    /// <summary>They are gone when the server knows it.</summary>
    public async Task Remove(params Mail[] mails)
    {
        await Store.SetMailType(TapDataStorage.DeletedMail, [.. mails.Select(static mail => mail.Id)]);
        removed.UnionWith(mails.Select(static mail => mail.Id));
        Mails.RemoveAll(mails.Contains);
    }

    public Task<Received> Take(IReadOnlyList<Mail> mails)
    {
        var turn = TakeInTurn(taking, [.. mails]);
        taking = turn;
        return turn;
    }

    async Task<Received> TakeInTurn(Task before, Mail[] mails)
    {
        await before.ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        var received = new Received([], []);
        foreach (var mail in mails)
        {
            if (!mail.IsWaiting) continue;
            if (mail.IsKnown) await Take(mail, received);
            else Engine.Log.Error($"the gift \"{mail.Reward}\" of letter {mail.Id} is nothing the game knows");
        }
        Sort();
        return received;
    }

    async Task Take(Mail mail, Received received)
    {
        var (outcome, got) = await Store.Do(new TakeLetter(mail.Id));
        if (outcome is not (Outcome.Done or Outcome.Already))
        {
            received.Failure = outcome;
            return;
        }
        mail.IsReceived = true;
        mail.IsOpen = true;
        if (outcome == Outcome.Already) return;                 // from another window
        if (got!.IsLook) received.Unlocked.Add(mail);
        else received.Money.Add(got);
        if (!got.IsLook && !mail.IsMoney) say(Present.Says(RewardHeroInfo.Of(mail.Reward)!, RewardInfo.Of(got)));
    }
}
