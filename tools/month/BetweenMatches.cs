using Velmora.Client.Core;
using Velmora.Client.Heroes;
using Velmora.Client.Rewards;
using Velmora.Client.Shop;
using Velmora.Client.Social;

namespace Velmora.Tools;

// The player's actions between matches.
sealed partial class MonthPlayer
{
    async Task ClaimDailyRewards()
    {
        if (SignInView.Days is { NextReward: { } day })
        {
            var (outcome, reward) = await Store.Execute(new ClaimSignInReward(day));
            if (outcome == Outcome.Failed) await balances.Resync(Currency.Coins);
            else if (reward is { Kind: RewardKind.Coins }) Earn(reward.Count);
        }
        if (DailyGift.IsReceived) return;
        if (await DailyGift.Claim() is (not Outcome.Failed, var coins)) Earn(coins);
        else await balances.Resync(Currency.Coins);
    }

    async Task ClaimMail()
    {
        var mails = new MailBox(static _ => { });
        await mails.Load();
        foreach (var mail in mails.Mails.Where(static mail => !mail.IsOpen).ToArray()) mails.Open(mail);
        var gifts = (await mails.Claim(mails.Mails)).Money;
        report.ClaimedMails += gifts.Count;
        balances.AddChange(Currency.Coins, gifts.Sum(static reward => reward.Count));
        if (mails.HasRewards) await balances.Resync(Currency.Coins);
    }

    async Task ClaimSeasonRewards()
    {
        if (CurrentUser.todaysChallenges is { } day)
        {
            var done = day.challenges.Where(static task => task.IsWaiting).Select(static task => task.challengeId)
                .ToArray();
            if (done.Length > 0)
            {
                var (paid, tasks) = await Store.Execute(new ClaimTaskRewards(day.day, done));
                Earn(tasks?.Coins ?? 0);
                balances.AddChange(Currency.Vouchers, tasks?.Vouchers ?? 0);
                if (paid == Outcome.Failed) await balances.Resync(Currency.Coins, Currency.Vouchers);
            }
        }

        var season = BattlePassManager.Instance;
        await season.Signin();
        if (season.ClaimableRewards is { Length: > 0 } open)
        {
            var (outcome, rewards) = await season.ClaimRewards(open);
            if (outcome == Outcome.Failed) await balances.Resync(Currency.Coins);
            else if (outcome == Outcome.Done)
                Earn(rewards.Find(static reward => reward.type == "goldCoins")?.count ?? 0);
        }
        while (TreasureChest.CurrentStage is { IsFull: true } or { Openable: > 0 })
        {
            int keys = CurrentUser.Heirlooms.keyCount;
            bool isSmall = !TreasureChest.CurrentStage.IsFull;
            if (await TreasureChest.Open() is not (_, { } rewards))
            {
                await balances.Resync(Currency.Tickets, Currency.Keys, Currency.Parts);
                break;
            }
            if (isSmall) report.Chests += (keys - CurrentUser.Heirlooms.keyCount) / ChestStage.KeysPerChest;
            balances.AddChange(Currency.Keys, CurrentUser.Heirlooms.keyCount - keys);
            balances.AddChange(Currency.Tickets, rewards.First(static reward => reward.type == "cash").count);
            balances.AddChange(Currency.Parts, rewards.OfType<RewardInheritInfo>().Sum(static part => part.count));
        }
    }

    /// <summary>Buys heroes first, then skins. Upgrades heirlooms for tickets.</summary>
    async Task SpendCoins()
    {
        while ((ChooseOffer(ShopCatalogue.Heroes()) ?? ChooseOffer(ShopCatalogue.Skins())) is { } offer
            && offer.Coins <= CurrentUser.Coin)
        {
            var paying = Do(new BuyItem(offer.Kind, offer.Key, WithVouchers: false, offer.Coins));
            if (!await Pay(Currency.Coins, offer.Coins, paying)) break;
            if (offer.Type == UnlockType.Skin) report.Skins++;
            else if (report.FirstHero == 0) report.FirstHero = report.Days;
        }
        while (FindUpgrade() is { } plan)
            if (!await Upgrade(plan, Currency.Tickets, plan.Cash)) break;

        static UpgradePlan? FindUpgrade() => CurrentUser.Heirlooms.infos.Where(HeirloomLevel.CanUpgrade)
            .Select(UpgradePlan.OfPiece).Where(static plan => !plan.IsEmpty && plan.Cash <= CurrentUser.Cash)
            .MinBy(static plan => plan.Cash);

        static Offer? ChooseOffer(List<Offer> offers) =>
            offers.Where(static offer => offer.Coins > 0 && !offer.IsOwned).MinBy(static offer => offer.Coins);
    }

    static async Task<Outcome> Do<T>(PlayerAction<T> action) => (await Store.Execute(action)).Outcome;

    async Task<bool> Upgrade(UpgradePlan plan, Currency currency, int price)
    {
        long partsBefore = Parts();
        var paying = Do(plan.CreateRequest(withVouchers: currency == Currency.Vouchers));
        if (!await Pay(currency, price, paying)) return false;
        balances.AddChange(Currency.Parts, Parts() - partsBefore);
        return true;

        static long Parts() => CurrentUser.Heirlooms.infos.Sum(static heirloom => (long)heirloom.debris);
    }

    async Task<bool> Pay(Currency currency, int price, Task<Outcome> paying)
    {
        var outcome = await paying;
        if (outcome == Outcome.Done) balances.AddChange(currency, -price);
        else if (outcome == Outcome.Failed) await balances.Resync(currency, Currency.Parts);
        return outcome == Outcome.Done;
    }

    /// <summary>
    /// Visits the cat. Once a day is enough, because the server's clock hardly advances while the player is online.
    /// </summary>
    async Task LookAfterCat()
    {
        var home = CurrentUser.petInfo;
        var player = new PetPlayer(new ClientPetHome(), report.Pet);
        player.ReadBalances();
        try
        {
            await player.Visit(hoursAway: 24);
            balances.AddChange(Currency.Diamonds, player.Diamonds - home.diamond);
            balances.AddChange(Currency.Goldfish, player.Goldfish - home.goldfish);
            balances.AddChange(Currency.Silverfish, player.Silverfish - home.silverfish);
        }
        catch (CloudException) { await balances.Resync(Currency.Diamonds, Currency.Goldfish, Currency.Silverfish); }
        player.EndDay();
    }

    sealed class ClientPetHome : IPetHomeActions
    {
        public PetInfo Info => CurrentUser.petInfo;

        public async Task<T> Apply<T>(PlayerAction<T> action) =>
            await Store.Execute(action) is (Outcome.Done, var result) ? result!
                : throw new CloudException(CloudError.NoResponse, $"{action} wasn't done");
    }
}
