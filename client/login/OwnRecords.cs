/*
 * Fills the shared Player with what the server holds about the signed-in account, as the loading
 * part of LoginManager. InitData starts the loaders together and waits for them, then unlocks the
 * shop's goods for testers. Several loaders read their row through Insist, which repeats a failed
 * read and stops when the player changes, so a null from it means that the server has no such row.
 * They then either copy the row to Player or create a first one. Since the loaders overlap, none
 * may count on values that another one sets.
 */
using Velmora.Client.Lobby;

namespace Velmora.Client;

/// <summary>
/// What the player's own records say. Each loader goes its own way: one that fails leaves the others alone, and what is
/// missing is only made when the server has said that it is.
/// </summary>
public sealed partial class LoginManager
{
    /// <summary>This device has seen the first match through.</summary>
    public const string GuidanceDone = "last-isCompletedNoviceGuidanceGame";
    const int FullCredit = 100;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>Reads everything that belongs to the player, and what is the same for all.</summary>
    public async Task InitData(Row? record)
    {
        // Select starts the loaders in turn while WhenAll collects their tasks, so each runs to
        // its first unfinished await before the next begins.
        await Task.WhenAll(((Func<Task>[])
        [
            () => InitPlayerData(record), InitCreditScore, InitPlayerLevel, InitChatManage, InitQualifyingData, InitQuickMatchConfig, InitFriendInfo, () => InitReward(record), InitInherit, InitPetInfo, InitBattlePass,
            InitPrices, InitCustomData, InitBattleData, InitLadderScore
        ]).Select(Cloud.Alone));
        // Must come after the loaders, because InitPlayerData replaces the unlockHero and
        // unlockSkin dictionaries and would drop entries added earlier.
        if (Player.isTestUsers) await Cloud.Alone(UnlockAll);
    }

    /// <summary>Testers have everything that is sold.</summary>
    static async Task UnlockAll()
    {
        foreach (string hero in Player.herosPrice.Keys) Player.unlockHero[hero] = true;
        foreach (var skin in Player.skinInfos.SelectMany(static hero => hero.skins)) Player.unlockSkin[skin.name] = true;
        await Store.UpdateUnLockHero(Player.unlockHero);
        await Store.UpdateUnLockSkins(Player.unlockSkin);
    }

    /// <summary>
    /// The player's own row; null when he has none. Asks until it knows: what is taken for a newcomer's would be written over
    /// all that he has.
    /// </summary>
    /// <param name="isNeeded">also asks until there is one</param>
    static async Task<Row?> Insist(string className, Func<Task<Row?>> read, bool isNeeded = false)
    {
        // The user is remembered once, before the first read. The pause comes only after a round
        // without a usable answer, so a good first answer costs no delay.
        for (var who = Player.CurrentUser; ; await Task.Delay(pause))
        {
            var row = await read();
            // Checked after each read and before the row is returned, so that a late answer for
            // one player can't end up with the next.
            if (!ReferenceEquals(who, Player.CurrentUser)) throw new CloudException(Refused.NotSignedIn, "the player has signed out");
            // A null row with a failed read leads to another round; a null row without a failure
            // is returned as "has none", unless isNeeded is set.
            if (!Store.HasFailed(className) && (row != null || !isNeeded)) return row;
        }
    }

    /// <summary>
    /// Both guidance flags start as true and get their real value only further down, so they stay
    /// true if the row can't be had.
    /// </summary>
    async Task InitPlayerData(Row? record)
    {
        (Player.isCompletedNoviceGuidanceGame, Player.isCompletedNoviceGuidance) = (true, true);
        if (record == null)
        {
            record = await Store.InitUserData();
            // Without a row, the sign-in rewards and permissions below aren't loaded either.
            if (record == null) return;
        }
        Player.userData = record;
        Player.UserName = record.Text("userName", Player.UserName);
        (Player.Coin, Player.Cash, Player.Voucher) = (record.Int("coin"), record.Int("cash"), record.Int("voucher"));
        (Player.ChangeNameCount, Player.FreeChangeNameCount) = (record.Int("changeNameCount"), record.Int("freeChangeNameCount"));
        // A column that yields null keeps the dictionary that Player already has.
        Player.unlockHero = record.As<Dictionary<string, bool>>("unlockHero") ?? Player.unlockHero;
        Player.unlockSkin = record.As<Dictionary<string, bool>>("unlockSkins") ?? Player.unlockSkin;
        Player.unlockEmoticon = record.As<Dictionary<string, bool>>("unlockEmoticon") ?? Player.unlockEmoticon;
        Player.skinSelectedIndex = record.As<Dictionary<string, int>>("skinsIndex") ?? Player.skinSelectedIndex;
        Player.isCompletedNoviceGuidanceGame = Player.isCompletedNoviceGuidance = preferences.Has(GuidanceDone) || record.Flag("isCompletedNoviceGuidance");
        if (Player.Avatar.Length == 0) await Cloud.Connection.Ask(new SaveUser(null, Player.Avatar = RandomAvatarData.GetRandomAvatar()));
        // The avatar is kept with the user and in this row. One just chosen at random differs from
        // the row, so it is written here too.
        if (record.Text("userAvatar") != Player.Avatar) await Store.SaveAvatar();
        await Store.UpdateQualifyingUserName();
        Player.signInRewardsData = await Store.GetSignInData();
        if (await Insist("UserCustomPermissions", () => Store.GetUserCustomPermissions(Player.ObjectId)) is { } permissions) Player.hideRecord = permissions.Flag("hideRecord");
        else await Store.InitUserCustomPermissions();
    }

    static async Task InitCreditScore()
    {
        // Set before the first await, so the score is 100 while the answer is pending and stays so
        // for a newcomer.
        Player.CreditScore = FullCredit;
        if (await Insist("CreditScoreForm", () => Store.GetCreditScore(Player.ObjectId)) is { } row) Player.CreditScore = row.Int("creditScore");
        else await Store.InitCreditScore(FullCredit);
    }

    async Task InitPlayerLevel() => await PlayerLevel.Begin(await Insist("PlayerXpForm", Store.GetPlayerXpInfo), preferences);

    static async Task InitCustomData()
    {
        if (await Insist("CustomForm", Store.GetCustomData) is not { } row)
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
        if (await Insist("BattleData", () => Store.GetBattleData(Player.ObjectId)) is { } row)
        {
            Player.matchData = row.As<Dictionary<string, int>>("matchData") ?? Player.matchData;
            Player.rankingData = row.As<Dictionary<string, int>>("rankingData") ?? Player.rankingData;
        }
        else
        {
            int played = await Store.GetTotalField(Player.ObjectId);
            // With 12 matches played, totalField is 12 and the level follows from 12, while wins,
            // losses and the streak start at 0.
            Player.matchData = new() { ["totalField"] = played, ["level"] = MatchLevel.Of(played), ["win"] = 0, ["fail"] = 0, ["winRepeatedly"] = 0 };
            await Store.InitBattleData(played, Player.matchData);
        }
        // Runs for loaded and new data alike; a missing totalField counts as 0. The rookie flag
        // depends on this value, so it comes second.
        Player.totalField = Player.matchData.GetValueOrDefault("totalField");
        Player.isRookie = MatchLevel.IsRookie(Player.totalField);
    }

    static async Task InitLadderScore()
    {
        string who = Player.ObjectId;
        var place = await TapLeaderboard.Instance.GetOwnerLeaderboard(who);
        // The score is dropped if another player has signed in during the request. A null or empty
        // list gives FirstScore alone; an entry of 35 gives FirstScore + 35.
        if (who == Player.ObjectId) Player.LadderScore = TapLeaderboard.FirstScore + (place is [var own, ..] ? (int)own.Value : 0);
    }
}
