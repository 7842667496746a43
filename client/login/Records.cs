namespace Velmora.Client;

/// <summary>The player's rows come, and with them what is due to who has just come in.</summary>
public sealed partial class LoginManager
{
    /// <summary>This device has seen the first match through.</summary>
    public const string GuidanceDone = "last-isCompletedNoviceGuidanceGame";

    /// <summary>Whose lesson that was. The server may not have heard of it: then its present is still due.</summary>
    public const string Taught = "last-taught";

    /// <summary>Asks until the server has answered: without his rows nobody knows what he owns, or what anything costs.</summary>
    async Task ReadRecords()
    {
        var who = Player.CurrentUser;
        if (!await Store.ComeIn() && !await Retry.Later(Store.ComeIn, () => ReferenceEquals(who, Player.CurrentUser)))
            throw new CloudException(Refused.NotSignedIn, "the player has signed out");
        var account = Player.Account;
        Player.UserName = account.userName;
        if (preferences.GetText(Taught) == Player.ObjectId && !account.isCompletedNoviceGuidance) _ = Store.Do(new FinishLesson());
        Player.isCompletedNoviceGuidanceGame = Player.isCompletedNoviceGuidance = preferences.Has(GuidanceDone) || account.isCompletedNoviceGuidance;
        await Cloud.Alone(ShowFace);
    }

    /// <summary>Who has none yet gets one of the cats'.</summary>
    static async Task ShowFace()
    {
        if (Player.Avatar.Length == 0) await Cloud.Connection.Ask(new SaveFace(Player.Avatar = RandomAvatarData.GetRandomAvatar()));
        if (Player.Account.userAvatar != Player.Avatar) await Store.SaveAvatar();
    }
}
