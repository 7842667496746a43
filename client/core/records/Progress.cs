namespace Velmora.Client.Core;

/// <summary>Credit score, level and experience, and whether the player has joined the community.</summary>
public partial class TapDataStorage
{
    public Task<Row?> GetCreditScore(string userId) => Get(creditScoreData, userId);

    /// <summary>The player's own, anew and after all that is being written: a match may have cost him some.</summary>
    public Task<Row?> ReadCreditScore() => If(() => creditScoreData.InLine(() => creditScoreData.Read(isFresh: true)));

    public Task<Row?> GetPlayerXpInfo() => Get(playerXp);

    public Task<Row?> GetShareForm() => Get(shareData);

    public Task UpdateShareForm(bool joinDiscord) => Tell(shareData, new() { ["userName"] = Player.UserName, ["joinDiscord"] = joinDiscord });
}
