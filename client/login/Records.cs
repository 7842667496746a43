namespace Velmora.Client;

/// <summary>What the player's rows say, for the screens.</summary>
public sealed partial class LoginManager
{
    /// <summary>This device has seen the first match through.</summary>
    public const string GuidanceDone = "last-isCompletedNoviceGuidanceGame";

    /// <summary>Whose lesson that was. The server may not have heard of it: then its present is still due.</summary>
    public const string Taught = "last-taught";

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>Asks until the server has answered: without his rows nobody knows what he owns, or what anything costs.</summary>
    async Task ReadRecords()
    {
        for (var who = Player.CurrentUser; !await Store.ComeIn(); await Task.Delay(pause))
            if (!ReferenceEquals(who, Player.CurrentUser)) throw new CloudException(Refused.NotSignedIn, "the player has signed out");
        TakeEverybodys();
        TakeAccount();
        TakeSettings();
        await Cloud.Alone(ShowFace);
    }

    static void TakeEverybodys()
    {
        Player.signInRewardsData = Store.Everybodys("SignInData").First();
        Player.isChatAdministrators = Lists(Store.Everybodys("ChatManageForm").FirstOrDefault(static row => row.Id == Cloud.Edition.ChatManagers), "administrators");
    }

    void TakeAccount()
    {
        var account = Player.Account;
        Player.UserName = account.userName;
        if (preferences.GetText(Taught) == Player.ObjectId && !account.isCompletedNoviceGuidance) _ = Store.Do(new FinishLesson());
        Player.isCompletedNoviceGuidanceGame = Player.isCompletedNoviceGuidance = preferences.Has(GuidanceDone) || account.isCompletedNoviceGuidance;
        Player.hideRecord = Store.Own("UserCustomPermissions")?.Flag("hideRecord") == true;
        Player.endChatBannedTime = Store.Own("ChatBannedForm")?.Time("endTime") ?? DateTimeUtil.GetBeiJingTime();
        Player.rankingData = Counts(Store.Own("BattleData"), "rankingData");
    }

    static void TakeSettings()
    {
        var row = Store.Own("CustomForm");
        Player.preparation = row?.As<Dictionary<string, string>>("preparation") ?? [];
        Player.customLayout = row?.As<Dictionary<string, string>>("customLayout") ?? [];
        Player.internalSetting = row?.As<Dictionary<string, float>>("internalSetting") ?? [];
    }

    static Dictionary<string, int> Counts(Row? row, string field) => row?.As<Dictionary<string, int>>(field) ?? [];

    static bool Lists(Row? row, string field) => row?.As<List<string>>(field)?.Contains(Player.ObjectId) == true;

    /// <summary>Who has none yet gets one of the cats'.</summary>
    static async Task ShowFace()
    {
        if (Player.Avatar.Length == 0) await Cloud.Connection.Ask(new SaveFace(Player.Avatar = RandomAvatarData.GetRandomAvatar()));
        if (Player.Account.userAvatar != Player.Avatar) await Store.SaveAvatar();
    }
}
