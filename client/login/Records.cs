namespace Velmora.Client;

public sealed partial class LoginManager
{
    /// <summary>The preference that is set when a player has completed the tutorial match on this device.</summary>
    public const string TutorialCompletedKey = "last-isCompletedNoviceGuidanceGame";

    /// <summary>
    /// The preference with the account ID of the player who completed the tutorial match on this device; empty if
    /// nobody was signed in. At the next sign-in, the client reports this to the server if necessary, so the player
    /// gets the reward.
    /// </summary>
    public const string TutorialPlayerKey = "last-taught";

    /// <summary>
    /// Loads the player's records, and retries until the server responds. Without the records, the client knows neither
    /// what the player owns nor what anything costs.
    /// </summary>
    async Task ReadRecords()
    {
        var user = Player.CurrentUser;
        bool isLoaded = await Store.LoadAll()
            || await Retry.RunUntilSuccess(Store.LoadAll, () => ReferenceEquals(user, Player.CurrentUser));
        if (!isLoaded) throw new CloudException(CloudError.NotSignedIn, "the player has signed out");
        var account = Player.Account;
        if (preferences.Has(TutorialPlayerKey) && preferences.GetText(TutorialPlayerKey) == "")
            preferences.SetText(TutorialPlayerKey, Player.ObjectId);
        if (preferences.GetText(TutorialPlayerKey) == Player.ObjectId && !account.isCompletedNoviceGuidance)
            _ = Store.Execute(new CompleteTutorial());
        bool hasCompletedTutorial = preferences.Has(TutorialCompletedKey) || account.isCompletedNoviceGuidance;
        Player.isCompletedNoviceGuidanceGame = Player.isCompletedNoviceGuidance = hasCompletedTutorial;
        await Cloud.RunAndLogErrors(EnsureAvatar);
    }

    /// <summary>Gives players without an avatar a random picture of a cat.</summary>
    static async Task EnsureAvatar()
    {
        if (Player.Avatar.Length == 0)
        {
            Player.Avatar = RandomAvatarData.GetRandomAvatar();
            await Cloud.Connection.Request(new SetAvatar(Player.Avatar));
        }
        if (Player.Account.userAvatar != Player.Avatar) await Store.SaveAvatar();
    }
}
