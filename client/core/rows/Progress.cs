namespace Velmora.Client.Core;

/// <summary>Credit score, level and experience, and whether the player has joined the community.</summary>
public partial class TapDataStorage
{
    public Task<Credit?> GetCreditScore(string userId) => Get<Credit>(userId);

    public Task<Experience?> GetPlayerXpInfo() => Get<Experience>();

    /// <summary>Returns whether the player has joined the community; null without a response.</summary>
    public Task<CommunityStatus?> GetShareForm() => Get<CommunityStatus>();

    /// <summary>Saves whether the player has joined the community.</summary>
    public Task UpdateShareForm(bool joinDiscord)
    {
        var fields = new Fields { [nameof(CommunityStatus.joinDiscord)] = joinDiscord };
        if (IsSignedIn) fields[nameof(CommunityStatus.userName)] = Player.UserName;
        return SaveFields<CommunityStatus>(fields);
    }
}
