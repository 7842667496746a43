using Velmora.Client.Core;
using Velmora.Client.Heroes;
using Velmora.Client.Rewards;
using Velmora.Client.Shop;
using Velmora.Client.Social;

namespace Velmora.Tools;

// What the player does between matches.
sealed partial class MonthPlayer
{
    async Task TakePresents()
    {
        if (SignInView.Days is { NextReward: { } day })
        {
            var (outcome, got) = await Store.Execute(new ClaimSignInReward(day));
            if (outcome == Outcome.Failed) await tally.Resync(Currency.Coins);
            else if (got is { Kind: RewardKind.Coins }) Earn(got.Count);
        }
        if (DailyGift.IsReceived) return;
        if (await DailyGift.Claim() is (not Outcome.Failed, var coins)) Earn(coins);
        else await tally.Resync(Currency.Coins);
    }

    async Task TakeLetters()
    {
        var mails = new MailBox(static _ => { });
        await mails.Load();
        foreach (var mail in mails.Mails.Where(static mail => !mail.IsOpen).ToArray()) mails.Open(mail);
        var gifts = (await mails.Claim(mails.Mails)).Money;
        report.ClaimedMails += gifts.Count;
        tally.Note(Currency.Coins, gifts.Sum(static gift => gift.Count));
        if (mails.HasRewards) await tally.Resync(Currency.Coins);
    }

    async Task TakeRewards()
    {
        if (Player.todaysChallenges is { } day)
        {
            var done = day.challenges.Where(static task => task.IsWaiting).Select(static task => task.challengeId)
                .ToArray();
            if (done.Length > 0)
            {
                var (paid, tasks) = await Store.Execute(new ClaimTaskRewards(day.day, done));
                Earn(tasks?.Coins ?? 0);
                tally.Note(Currency.Vouchers, tasks?.Vouchers ?? 0);
                if (paid == Outcome.Failed) await tally.Resync(Currency.Coins, Currency.Vouchers);
            }
        }

        var season = BattlePassManager.Instance;
        await season.Signin();
        if (season.Open is { Length: > 0 } open)
        {
            var (outcome, got) = await season.ClaimRewards(open);
            if (outcome == Outcome.Failed) await tally.Resync(Currency.Coins);
            else if (outcome == Outcome.Done) Earn(got.Find(static reward => reward.type == "goldCoins")?.count ?? 0);
        }
        while (TreasureChest.CurrentStage is { IsFull: true } or { Openable: > 0 })
        {
            int keys = Player.Gear.keyCount;
            bool isSmall = !TreasureChest.CurrentStage.IsFull;
            if (await TreasureChest.Open() is not (_, { } got))
            {
                await tally.Resync(Currency.Tickets, Currency.Keys, Currency.Parts);
                break;
            }
            if (isSmall) report.Chests += (keys - Player.Gear.keyCount) / ChestStage.KeysPerChest;
            tally.Note(Currency.Keys, Player.Gear.keyCount - keys);
            tally.Note(Currency.Tickets, got.First(static reward => reward.type == "cash").count);
            tally.Note(Currency.Parts, got.OfType<RewardInheritInfo>().Sum(static part => part.count));
        }
    }

    /// <summary>Buys heroes first, then skins.</summary>
    async Task Spend()
    {
        while ((Wish(ShopCatalogue.Heroes()) ?? Wish(ShopCatalogue.Skins())) is { } offer && offer.Coins <= Player.Coin)
        {
            var paying = Do(new BuyItem(offer.Kind, offer.Key, WithVouchers: false, offer.Coins));
            if (!await Pay(Currency.Coins, offer.Coins, paying)) break;
            if (offer.Type == UnlockType.Skin) report.Skins++;
            else if (report.FirstHero == 0) report.FirstHero = report.Days;
        }
        while (FindUpgrade() is { } plan)
            if (!await Raise(plan, Currency.Tickets, plan.Cash)) break;

        static UpgradePlan? FindUpgrade() => Player.Gear.infos.Where(HeirloomLevel.CanUpgrade)
            .Select(UpgradePlan.OfPiece).Where(static plan => !plan.IsNothing && plan.Cash <= Player.Cash)
            .MinBy(static plan => plan.Cash);

        static Offer? Wish(List<Offer> offers) =>
            offers.Where(static offer => offer.Coins > 0 && !offer.IsOwned).MinBy(static offer => offer.Coins);
    }

    static async Task<Outcome> Do<T>(PlayerAction<T> deed) => (await Store.Execute(deed)).Outcome;

    async Task<bool> Raise(UpgradePlan plan, Currency what, int price)
    {
        long had = Parts();
        var paying = Do(plan.CreateRequest(withVouchers: what == Currency.Vouchers));
        if (!await Pay(what, price, paying)) return false;
        tally.Note(Currency.Parts, Parts() - had);
        return true;

        static long Parts() => Player.Gear.infos.Sum(static piece => (long)piece.debris);
    }

    async Task<bool> Pay(Currency what, int price, Task<Outcome> paying)
    {
        var outcome = await paying;
        if (outcome == Outcome.Done) tally.Note(what, -price);
        else if (outcome == Outcome.Failed) await tally.Resync(what, Currency.Parts);
        return outcome == Outcome.Done;
    }

    /// <summary>Only once a day, because the server's clock doesn't advance during the player's visit.</summary>
    async Task LookAfterCat()
    {
        var home = Player.petInfo;
        var player = new PetPlayer(new PetDoor(), report.Pet);
        player.Count();
        try
        {
            await player.Visit(away: 24);
            tally.Note(Currency.Diamonds, player.Diamonds - home.diamond);
            tally.Note(Currency.Goldfish, player.Goldfish - home.goldfish);
            tally.Note(Currency.Silverfish, player.Silverfish - home.silverfish);
        }
        catch (CloudException) { await tally.Resync(Currency.Diamonds, Currency.Goldfish, Currency.Silverfish); }
        player.EndDay();
    }

    sealed class PetDoor : IPetHomeActions
    {
        public PetInfo Info => Player.petInfo;

        public async Task<T> Apply<T>(PlayerAction<T> deed) =>
            await Store.Execute(deed) is (Outcome.Done, var got) ? got!
                : throw new CloudException(CloudError.NoResponse, $"{deed} wasn't done");
    }
}
