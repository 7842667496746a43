namespace Velmora.Client.Core;

/// <summary>Credit score, level and experience, and whether the player has joined the community.</summary>
public partial class TapDataStorage
{
    const int FirstCreditScore = 100;

    static Fields Named => new() { ["userName"] = Player.UserName, ["userId"] = Player.ObjectId };

    public Task InitCreditScore(int creditScore) => Init(creditScoreData, new(Named) { ["creditScore"] = creditScore });

    public Task<Row?> GetCreditScore(string userId) => Get(creditScoreData, userId);

    /// <summary>The player's own, anew and after all that is being written: a match may have cost him some.</summary>
    public Task<Row?> ReadCreditScore() => If(() => creditScoreData.InLine(() => creditScoreData.Read(isFresh: true)));

    /// <summary>Adds to the score, up to a most that also holds for what was there before.</summary>
    public async Task SetCreditScore(int addCreditScore, int maxValue)
    {
        if (!IsSignedIn) return;
        await Cloud.Alone(() => creditScoreData.InLine(async () =>
        {
            if (await creditScoreData.Read(isFresh: true) is not { } row) return await creditScoreData.Write(null, new(Named) { ["creditScore"] = FirstCreditScore });
            Player.CreditScore = Math.Min(row.Int("creditScore") + addCreditScore, maxValue);
            return await creditScoreData.Write(new() { ["creditScore"] = Player.CreditScore });
        }));
    }

    static Fields FirstXp => new(Named) { ["xpLevel"] = 1, ["xpValue"] = 0 };

    internal static Change GainXp(int xp) => new("PlayerXpForm") { First = FirstXp, Add = new() { ["xpValue"] = xp } };

    public Task InitPlayerXpInfo() => Init(playerXp, FirstXp);
    public Task<Row?> GetPlayerXpInfo() => Get(playerXp);
    public Task SetPlayerXpValue(int xpValue) => SetXp("xpValue", xpValue, () => Player.PlayerXP = xpValue);
    public Task SetPlayerXpLevel(int xpLevel) => SetXp("xpLevel", xpLevel, () => Player.PlayerLevel = xpLevel);

    Task SetXp(string field, int value, Action show) => Change(playerXp, async () =>
    {
        if (await playerXp.Read() == null) return await playerXp.Write(null, FirstXp);
        show();
        return await playerXp.Write(new() { [field] = value });
    });

    public Task InitShareForm(bool joinDiscord) => Init(shareData, new(Named) { ["joinDiscord"] = joinDiscord });
    public Task<Row?> GetShareForm() => Get(shareData);

    public Task UpdateShareForm(bool joinDiscord) =>
        Tell(shareData, new() { ["userName"] = Player.UserName, ["joinDiscord"] = joinDiscord }, Named);
}
