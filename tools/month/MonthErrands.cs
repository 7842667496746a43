using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Heroes;
using Velmora.Client.Rewards;
using Velmora.Client.Shop;
using Velmora.Client.Social;
using Velmora.Online;

namespace Velmora.Tools;

/// <summary>What he does at home.</summary>
sealed partial class MonthPlayer
{
    const float HoursAway = 23;

    readonly TreasureChest chest = new(new Random(seed));

    async Task TakePresents()
    {
        var (payment, _, got) = await SignInDays.Claim();
        if (payment == Payment.Failed) await books.Look(Goods.Coins);
        else if (got is { type: "goldCoins" }) Earn(got.count);
        if (!DailyGift.IsReceived)
            if (await DailyGift.Claim() is { } coins) Earn(coins);
            else await books.Look(Goods.Coins);
        var mails = new MailBox(static _ => { });
        await mails.Load();
        int waiting = mails.Mails.Count(static mail => mail.IsWaiting);
        Earn((await mails.Take(mails.Mails)).Coins.Sum());
        if (waiting > 0 && mails.HasRewards) await books.Look(Goods.Coins);
    }

    async Task TakeRewards()
    {
        var tasks = await TaskRewards.Take([.. DailyChallenges.todaysChallenges?.challenges.Where(static task => task.IsWaiting) ?? []]);
        Earn(tasks.Coins);
        books.Note(Goods.Vouchers, tasks.Vouchers);
        if (tasks.Failed > 0) await books.Look(Goods.Coins, Goods.Vouchers);

        var season = BattlePassManager.Instance;
        await season.Signin();
        if (season.Open is { Length: > 0 } open)
        {
            var (payment, got) = await season.ClaimRewards(open);
            if (payment == Payment.Failed) await books.Look(Goods.Coins);
            else if (payment == Payment.Done) Earn(got.Find(static reward => reward.type == "goldCoins")?.count ?? 0);
        }
        while (TreasureChest.IsStageFull || TreasureChest.Openable > 0)
        {
            int keys = Player.keyCount;
            bool isSmall = !TreasureChest.IsStageFull;
            if (await chest.Open() is not { } got)
            {
                await books.Look(Goods.Tickets, Goods.Keys, Goods.Parts);
                break;
            }
            if (isSmall) report.Chests += (keys - Player.keyCount) / TreasureChest.KeysOfChest;
            books.Note(Goods.Keys, Player.keyCount - keys);
            books.Note(Goods.Tickets, got.First(static reward => reward.type == "cash").count);
            books.Note(Goods.Parts, got.OfType<RewardInheritInfo>().Sum(static part => part.count));
        }
    }

    async Task Spend()
    {
        while (GameData.Heroes.Select(Offer.OfHero).Where(static offer => offer.Coins > 0 && offer.Coins <= Player.Coin && !offer.Owned.GetValueOrDefault(offer.Key)).MinBy(static offer => offer.Coins) is { } offer)
        {
            if (!await Pay(Goods.Coins, Balance.Coin, offer.Coins, offer.Unlocks)) break;
            offer.Owned[offer.Key] = true;
            if (report.FirstHero == 0) report.FirstHero = report.Days;
        }
        while (Player.inheritInfos.Where(GearLevel.CanRise).Select(UpgradePlan.OfPiece).Where(static plan => !plan.IsNothing && plan.Cash <= Player.Cash).MinBy(static plan => plan.Cash) is { } plan)
        {
            long had = Parts();
            if (plan.GetGoods() is not { } levels || !await Pay(Goods.Tickets, Balance.Cash, plan.Cash, levels)) break;
            plan.Apply();
            books.Note(Goods.Parts, Parts() - had);
        }

        static long Parts() => Player.inheritInfos.Sum(static piece => (long)piece.debris);
    }

    async Task<bool> Pay(Goods what, Balance balance, int price, Change goods)
    {
        var payment = await Store.Pay(balance, price, goods);
        if (payment == Payment.Done) books.Note(what, -price);
        else if (payment == Payment.Failed) await books.Look(what, Goods.Parts);
        return payment == Payment.Done;
    }

    void LookAfterCat()
    {
        var home = Player.petInfo;
        var (diamonds, gold, silver) = (home.diamond, home.goldfish, home.silverfish);
        var friend = new PetPlayer(chance.Next(), home, DateTimeUtil.GetSecondsTimestamp);
        friend.LookAfter(HoursAway);
        report.Rolls += friend.Rolls;
        report.Cat.Add(home.petCatInfos[0].level + 1);
        home.version++;
        _ = Store.UpdatePetData();
        home.KeepOnDevice(app.Preferences);
        books.Note(Goods.Diamonds, home.diamond - diamonds);
        books.Note(Goods.Goldfish, home.goldfish - gold);
        books.Note(Goods.Silverfish, home.silverfish - silver);
    }

    /// <summary>He makes a friend among those who are there, and tells his friends of the day.</summary>
    async Task Talk()
    {
        var friends = TapFriendsAPI.Instance;
        foreach (var request in await friends.QueryFriendRequestList() ?? []) await friends.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
        await friends.UpdateFriendInfos();
        if (Player.friendInfos.Count == 0 && (await friends.SearchUserByName(Player.UserName[..1]))?.FirstOrDefault(other => other.User.Id != Player.ObjectId) is { } other) await friends.AddFriend(other.User.Id);
        foreach (var friend in Player.friendInfos.ToArray()) await TapChatAPI.Instance.SendChat(friend.User.Id, $"I have {Player.Coin} coins now");
    }
}
