namespace Velmora.Client;

/// <summary>
/// What the player's own records say. Each loader goes its own way: one that fails leaves the others alone, and what is
/// missing is only made when the server has said that it is.
/// </summary>
public sealed partial class LoginManager
{
    /// <summary>This device has seen the first match through.</summary>
    public const string GuidanceDone = "last-isCompletedNoviceGuidanceGame";
    const int FullCredit = 100, GearPages = 3, GearPlaces = 9, WithdrawnGear = 1000, RookieMatches = 5, FirstLadderScore = 400;

    /// <summary>Reads everything that belongs to the player, and what is the same for all.</summary>
    public Task InitData(Row? record) => Task.WhenAll(((Func<Task>[])
    [
        () => InitPlayerData(record), InitCreditScore, InitChatManage, InitQualifyingData, InitQuickMatchConfig, InitFriendInfo, () => InitReward(record), InitInherit, InitPetInfo,
        InitPrices, InitCustomData, InitBattleData, InitLadderScore
    ]).Select(Cloud.Alone));

    async Task InitPlayerData(Row? record)
    {
        (Player.isCompletedNoviceGuidanceGame, Player.isCompletedNoviceGuidance) = (true, true);
        if (record == null)
        {
            record = await Store.InitUserData();
            if (record == null) return;
        }
        Player.userData = record;
        Player.UserName = record.Text("userName", Player.UserName);
        (Player.Coin, Player.Cash, Player.Voucher) = (record.Int("coin"), record.Int("cash"), record.Int("voucher"));
        (Player.ChangeNameCount, Player.FreeChangeNameCount) = (record.Int("changeNameCount"), record.Int("freeChangeNameCount"));
        Player.unlockHero = record.As<Dictionary<string, bool>>("unlockHero") ?? Player.unlockHero;
        Player.unlockSkin = record.As<Dictionary<string, bool>>("unlockSkins") ?? Player.unlockSkin;
        Player.unlockEmoticon = record.As<Dictionary<string, bool>>("unlockEmoticon") ?? Player.unlockEmoticon;
        Player.skinSelectedIndex = record.As<Dictionary<string, int>>("skinsIndex") ?? Player.skinSelectedIndex;
        Player.isCompletedNoviceGuidanceGame = Player.isCompletedNoviceGuidance = preferences.Has(GuidanceDone) || record.Flag("isCompletedNoviceGuidance");
        if (record.Text("userAvatar") != Player.Avatar) await Store.SaveAvatar();
        await Store.UpdateQualifyingUserName();
        Player.signInRewardsData = await Store.GetSignInData();
        if (await Store.GetUserCustomPermissions(Player.ObjectId) is { } permissions) Player.hideRecord = permissions.Flag("hideRecord");
        else await Store.InitUserCustomPermissions();
    }

    static async Task InitCreditScore()
    {
        Player.CreditScore = FullCredit;
        if (await Store.GetCreditScore(Player.ObjectId) is { } row) Player.CreditScore = row.Int("creditScore");
        else await Store.InitCreditScore(FullCredit);
    }

    /// <summary>Gear with a piece that has been withdrawn from the game starts anew.</summary>
    static async Task InitInherit()
    {
        var row = await Store.GetInheritData();
        if (Store.HasFailed("InheritForm")) return;
        var pages = Enumerable.Range(1, GearPages).Select(page => new InheritPage { name = MenuManager.Localization("传承页") + page, ids = [.. new int[GearPlaces]] });
        if (row == null)
        {
            (Player.inheritPageInfos, Player.inheritInfos) = ([.. pages], []);
            await Store.InitInheritData(Player.inheritPageInfos, Player.inheritInfos);
            return;
        }
        (Player.keyCount, Player.chestIndex, Player.openChestCount) = (row.Int("keyCount"), row.Int("chestIndex"), row.Int("openChestCount"));
        (Player.inheritInfos, Player.inheritPageInfos) = (row.As<List<InheritInfo>>("infos") ?? [], row.As<List<InheritPage>>("inheritPageInfos") ?? []);
        if (!Player.inheritInfos.Exists(piece => piece.id == WithdrawnGear)) return;
        (Player.inheritPageInfos, Player.inheritInfos) = ([.. pages], []);
        await Store.UpdateInheritData(Player.inheritPageInfos, Player.inheritInfos);
    }

    /// <summary>The newer copy counts, the device's or the cloud's.</summary>
    async Task InitPetInfo()
    {
        var (row, kept) = (await Store.GetPetData(), PetInfo.OnDevice(preferences));
        if (row != null && (kept == null || kept.version < row.Int("version"))) Player.petInfo = PetInfo.Of(row);
        else if (kept != null || !Store.HasFailed("PetForm"))
        {
            Player.petInfo = kept ?? PetInfo.NewHome;
            if (row == null || row.Int("version") < kept!.version) await Store.UpdatePetData();
        }
    }

    static async Task InitCustomData()
    {
        if (await Store.GetCustomData() is not { } row)
        {
            await Store.InitCustomData();
            return;
        }
        Player.preparation = row.As<Dictionary<string, string>>("preparation") ?? Player.preparation;
        Player.customLayout = row.As<Dictionary<string, string>>("customLayout") ?? Player.customLayout;
        Player.internalSetting = row.As<Dictionary<string, float>>("internalSetting") ?? Player.internalSetting;
    }

    static async Task InitBattleData()
    {
        if (await Store.GetBattleData(Player.ObjectId) is { } row)
        {
            Player.matchData = row.As<Dictionary<string, int>>("matchData") ?? Player.matchData;
            Player.rankingData = row.As<Dictionary<string, int>>("rankingData") ?? Player.rankingData;
        }
        else if (!Store.HasFailed("BattleData"))
        {
            int played = await Store.GetTotalField(Player.ObjectId);
            int level = played switch { <= 20 => 1, <= 100 => 2, <= 300 => 3, _ => 4 };
            Player.matchData = new() { ["totalField"] = played, ["level"] = level, ["win"] = 0, ["fail"] = 0, ["winRepeatedly"] = 0 };
            await Store.InitBattleData(played, Player.matchData);
        }
        Player.totalField = Player.matchData.GetValueOrDefault("totalField");
        Player.isRookie = Player.totalField < RookieMatches;
    }

    static async Task InitLadderScore()
    {
        var place = await TapLeaderboard.Instance.GetOwnerLeaderboard(Player.ObjectId);
        Player.LadderScore = FirstLadderScore + (place is [var own, ..] ? (int)own.Value : 0);
    }

    /// <summary>
    /// Everybody's rewards come as mails, each once. A player's own is marked first: if its mail then fails it is lost, but
    /// never doubled.
    /// </summary>
    static async Task InitReward(Row? record)
    {
        if (record == null) return;
        string received = record.Text("receivedRewardIds");
        foreach (var reward in await Store.GetRewardsEveryoneForm() ?? [])
            if (!received.Split('&').Contains(reward.Id) && await Mail(reward)) received += "&" + reward.Id;
        await Store.SetReceivedRewardIds(received);
        foreach (var reward in await Store.GetRewardsPersonalForm() ?? [])
            if (await Store.ReceiveRewardsPersonal(reward.Id)) await Mail(reward);
    }

    static Task<bool> Mail(Row reward) =>
        Store.AddRewardMail(reward.Text("title"), reward.Text("describe"), reward.Int("rewardType"), reward.Text("rewardContent"));
}
