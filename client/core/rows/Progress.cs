namespace Velmora.Client.Core;

/// <summary>Credit score, level and experience, and whether the player has joined the community.</summary>
public partial class TapDataStorage
{
    public Task<Credit?> GetCreditScore(string userId) => Get<Credit>(userId);

    public Task<Experience?> GetPlayerXpInfo() => Get<Experience>();

    public Task<Community?> GetShareForm() => Get<Community>();

    public Task UpdateShareForm(bool joinDiscord)
    {
        var own = new Fields { [nameof(Community.joinDiscord)] = joinDiscord };
        if (IsSignedIn) own[nameof(Community.userName)] = Player.UserName;
        return Tell<Community>(own);
    }
}
