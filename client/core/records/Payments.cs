namespace Velmora.Client.Core;

/// <summary>What became of a payment, with the numbers that the voucher function answers.</summary>
public enum Payment
{
    Done, Failed, TooLittle,

    /// <summary>The player had it before, perhaps from another device. Nothing was paid.</summary>
    Already
}

public enum Balance { Coin, Cash }

/// <summary>What is unlocked in the account, as the change that a payment brings.</summary>
public static class Unlock
{
    public static Change Hero(string name) => In("unlockHero", name);

    /// <param name="key">such as "圣女_1"</param>
    public static Change Skin(string key) => In("unlockSkins", key);
    public static Change Emoticon(string name) => In("unlockEmoticon", name);

    static Change In(string map, string key) => new("UserForm") { Put = new() { [map] = new Fields { [key] = true } } };
}

/// <summary>Coins and cash. The server adds, so that two devices lose nothing, and takes only what is there.</summary>
public partial class TapDataStorage
{
    const int MostTries = 60;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(2);

    Task earning = Task.CompletedTask;

    /// <summary>
    /// Pays, and writes down what that buys: both, or neither. Nobody pays twice for the same.
    /// <code>
    /// var payment = await TapDataStorage.Instance.Pay(Balance.Coin, 500, Unlock.Hero("圣女"));
    /// if (payment == Payment.Done) Player.unlockHero["圣女"] = true;
    /// </code>
    /// </summary>
    public Task<Payment> Pay(Balance balance, int price, params Change[] buys) => AddTo(balance, -price, buys);

    /// <summary>Adds coins, or spends them. False when that failed: then nothing has changed.</summary>
    /// <param name="with">rows that change together with it, such as the mail that held the coins</param>
    public async Task<bool> UpdateCoin(int addCoin, params Change[] with) => await AddTo(Balance.Coin, addCoin, with) == Payment.Done;

    public Task UpdateCash(int value, params Change[] with) => AddTo(Balance.Cash, value, with);

    /// <summary>What comes only once, as for a match or a gift code: it is tried until a server answers.</summary>
    /// <param name="with">what else it brought</param>
    /// <returns>whether it has arrived</returns>
    public Task<bool> Earn(Balance balance, int amount, params Change[] with)
    {
        var earned = TryUntilAnswered(() => AddTo(balance, amount, with));
        earning = Task.WhenAll(earning, earned);
        return earned;
    }

    static async Task<bool> TryUntilAnswered(Func<Task<Payment>> change)
    {
        var (who, payment) = (Player.ObjectId, await change());
        for (int left = MostTries; left > 0 && payment == Payment.Failed; left--)
        {
            await Task.Delay(pause);
            if (who != Player.ObjectId) return false;               // it isn't the next player's
            payment = await change();
        }
        return payment == Payment.Done;
    }

    async Task<Payment> AddTo(Balance balance, int amount, Change[] with)
    {
        if (!IsSignedIn) return Payment.Failed;
        var (field, warning) = balance == Balance.Coin ? ("coin", "更新云端用户金币失败:") : ("cash", "更新云端用户现金失败:");
        var account = (with.FirstOrDefault(change => change.Class == userData.Class) ?? new(userData.Class)) with { Add = new() { [field] = amount } };
        Change[] changes = [account, .. with.Where(change => change.Class != userData.Class)];
        try
        {
            var saved = await Together(changes, async () => await Cloud.Connection.Ask(new SaveRows(changes)), rows => rows);
            return saved[0] != null ? Payment.Done : throw new CloudException(Refused.NotFound, "the account has no row yet");
        }
        catch (CloudException refusal)
        {
            Simulation.Log.Warning(warning + refusal.Message);
            return Outcome(refusal);
        }
    }

    /// <summary>Saves rows of several classes in one call, each when its class has its turn, and keeps what they are then.</summary>
    internal Task<T> Together<T>(Change[] changes, Func<Task<T>> save, Func<T, RowData?[]?> rowsOf)
    {
        if (all.FirstOrDefault(rows => rows.HasFailed && changes.Any(c => c.Class == rows.Class && c.Set != null)) is { } unknown)
            throw new CloudException(Refused.NoAnswer, $"{unknown.Class} couldn't be read, so nothing is written over it");
        return Together([.. changes.Select(static change => change.Class)], save, rowsOf);
    }

    async Task<T> Together<T>(string[] classes, Func<Task<T>> save, Func<T, RowData?[]?> rowsOf)
    {
        var (who, held) = (Player.ObjectId, all.Where(rows => !rows.IsGlobal && classes.Contains(rows.Class)).ToArray());
        foreach (var rows in held)
        {
            var inner = save;
            save = () => rows.InLine(inner);
        }
        var answer = await save();
        if (who == Player.ObjectId)
            foreach (var row in rowsOf(answer) ?? [])
                if (row != null) held.FirstOrDefault(rows => rows.Class == row.Class)?.Hold(who, new(row));
        return answer;
    }
}
