namespace Velmora.Client.Social;

/// <summary>What was taken out of letters at once: coins, and heroes or skins.</summary>
public sealed record Received(List<int> Coins, List<Mail> Unlocked)
{
    public bool IsEmpty => Coins.Count + Unlocked.Count == 0;
}

/// <summary>
/// The player's letters, the unread ones first. A gift and the mark that it was taken are written together, or not at all;
/// what failed can be taken again. One thing is taken at a time.
/// </summary>
public sealed class MailBox(Action<string> say)
{
    const int ForHero = 500, ForSkin = 3000;

    Task taking = Task.CompletedTask;

    public List<Mail> Mails { get; private set; } = [];
    public bool HasRewards => Mails.Exists(static mail => mail is { IsWaiting: true, IsKnown: true });

    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    /// <summary>Without an answer the letters stay as they are.</summary>
    public async Task Load()
    {
        if (await Store.GetMail(isNewMail: false) is not { } rows) return;
        Mails = [.. rows.Select(static row => new Mail(row))];
        Sort();
    }

    public void Sort() => Mails = [.. Mails.OrderBy(static mail => mail.IsOpen).ThenByDescending(static mail => mail.Time)];

    public void Open(Mail mail)
    {
        _ = Store.SetMailType(mail.Id, TapDataStorage.OpenedMail);
        mail.IsOpen = true;
        Sort();
    }

    public void Remove(Mail mail)
    {
        _ = Store.SetMailType(mail.Id, TapDataStorage.DeletedMail);
        Mails.Remove(mail);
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
            else Simulation.Log.Error($"the gift \"{mail.Reward}\" of letter {mail.Id} is nothing the game knows");
        }
        Sort();
        return received;
    }

    async Task Take(Mail mail, Received received)
    {
        var taken = new Change("MailForm", mail.Id) { Set = new Fields { ["isReceive"] = true } };
        var unlocked = mail.Kind == Mail.Gift.Skin ? Player.unlockSkin : Player.unlockHero;
        bool isOwned = mail.Kind != Mail.Gift.Coins && unlocked.GetValueOrDefault(mail.Reward);
        int coins = mail.Kind == Mail.Gift.Coins ? mail.Coins : !isOwned ? 0 : mail.Kind == Mail.Gift.Skin ? ForSkin : ForHero;
        var payment = coins > 0 ? await Store.Pay(Balance.Coin, -coins, taken)
            : await Store.Pay(Balance.Coin, 0, mail.Kind == Mail.Gift.Skin ? Unlock.Skin(mail.Reward) : Unlock.Hero(mail.Reward), taken);
        if (payment is not (Payment.Done or Payment.Already)) return;
        mail.IsReceived = true;
        if (!mail.IsOpen) Open(mail);
        if (payment == Payment.Already) return;                 // from another window
        if (coins > 0) received.Coins.Add(coins);
        else
        {
            unlocked[mail.Reward] = true;
            received.Unlocked.Add(mail);
        }
        if (isOwned) say(mail.Kind == Mail.Gift.Skin ? "皮肤已存在，奖励3000金币" : "英雄已存在，奖励500金币");
    }
}
