namespace Velmora.Client.Core;

/// <summary>Credit score, level and experience, and whether the player has joined the community.</summary>
public partial class TapDataStorage
{
    public Task<Credit?> GetCreditScore(string userId) => Get<Credit>(userId);

    /// <summary>The player's own, anew and after all that is being written: a match may have cost him some.</summary>
    public Task<Row?> ReadCreditScore() => If(() => Of<Credit>().InLine(() => Of<Credit>().Read(isFresh: true)));

    public Task<Experience?> GetPlayerXpInfo() => Get<Experience>();

    public Task<Community?> GetShareForm() => Get<Community>();

    public Task UpdateShareForm(bool joinDiscord)
    {
        var own = new Fields { [nameof(Community.joinDiscord)] = joinDiscord };
        if (IsSignedIn) own[nameof(Community.userName)] = Player.UserName;
        return Tell<Community>(own);
    }
}
