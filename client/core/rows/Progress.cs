namespace Velmora.Client.Core;

/// <summary>Credit score, level and experience, and whether the player has joined the community.</summary>
public partial class TapDataStorage
{
    public Task<Credit?> GetCreditScore(string userId) => Get<Credit>(userId);

    public Task<Experience?> GetPlayerXpInfo() => Get<Experience>();

    public Task<CommunityStatus?> GetShareForm() => Get<CommunityStatus>();

    public Task UpdateShareForm(bool joinDiscord)
    {
        var fields = new Fields { [nameof(CommunityStatus.joinDiscord)] = joinDiscord };
        if (IsSignedIn) fields[nameof(CommunityStatus.userName)] = CurrentUser.UserName;
        return SaveFields<CommunityStatus>(fields);
    }
}
