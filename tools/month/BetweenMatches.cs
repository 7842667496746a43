/*
 * Claims rewards, spends money and visits the cat as a player would between two matches, and keeps
 * the expected balances in step. Each action goes to the server through the store or a manager of
 * the client, and its reported gain or price is added to the balance tracker. If an action fails,
 * its effect is unknown, so the balances it may have touched are taken over from the server
 * instead. The totals and errors go into the month's report.
 */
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
        if (SignInView.Progress is { NextReward: { } day })
        {
            var (outcome, reward) = await Store.Execute(new ClaimSignInReward(day));
            if (outcome == Outcome.Failed) await balances.Resync(Currency.Coins);
            else if (reward is { Kind: RewardKind.Coins }) Earn(reward.Count);
            if (outcome == Outcome.Done) RecordDailyReward("sign-in reward");
        }
        // Leaves the whole method, so anything added below this line is skipped on days when the
        // gift has already been received.
        if (DailyGift.IsReceived) return;
        var (giftOutcome, coins) = await DailyGift.Claim();
        if (giftOutcome == Outcome.Failed) await balances.Resync(Currency.Coins);
        else Earn(coins);
        if (giftOutcome == Outcome.Done) RecordDailyReward("daily gift");
    }

    /// <summary>Reports an error if the player got the reward before on this day, whatever the clocks show.</summary>
    void RecordDailyReward(string reward)
    {
        // Uses the machine's time plus the simulated days, but not the clock's Error, so a wrong
        // player's clock can't make one day look like two. The day is Beijing's: at 17:00 UTC it
        // is already the next one.
        string day = Beijing.FormatDay(Beijing.FromUtc(DateTime.UtcNow + clock.TimeAhead));
        // The key holds the reward's name and the day, so the sign-in reward and the gift of one
        // day don't collide.
        if (!dailyRewards.Add($"{reward} {day}")) report.Errors.Add($"got the {reward} of {day} twice");
    }

    async Task ClaimMail()
    {
        var mails = new MailBox(static _ => { });
        await mails.Load();
        // The array fixes the selection before Open is called, since the filter would otherwise be
        // evaluated during the loop.
        foreach (var mail in mails.Mails.Where(static mail => !mail.IsOpen).ToArray()) mails.Open(mail);
        var gifts = (await mails.Claim(mails.Mails)).Money;
        report.ClaimedMails += gifts.Count;
        balances.AddChange(Currency.Coins, gifts.Sum(static reward => reward.Count));
        // Rewards that are left mean that not all was claimed for certain. The loaded balance then
        // replaces the sum added above.
        if (mails.HasRewards) await balances.Resync(Currency.Coins);
    }

    async Task ClaimSeasonRewards()
    {
        if (Player.todaysChallenges is { } day)
        {
            var finishedTaskIds = day.challenges.Where(static task => task.IsWaiting)
                .Select(static task => task.challengeId)
                .ToArray();
            if (finishedTaskIds.Length > 0)
            {
                var (taskOutcome, tasks) = await Store.Execute(new ClaimTaskRewards(day.day, finishedTaskIds));
                Earn(tasks?.Coins ?? 0);
                balances.AddChange(Currency.Vouchers, tasks?.Vouchers ?? 0);
                // Has to come after the additions: it sets the balances to the server's values,
                // and a gain added later would count twice.
                if (taskOutcome == Outcome.Failed) await balances.Resync(Currency.Coins, Currency.Vouchers);
            }
        }

        var season = BattlePassManager.Instance;
        await season.Signin();
        if (season.ClaimableRewards is { Length: > 0 } claimableRewards)
        {
            var (outcome, rewards) = await season.ClaimRewards(claimableRewards);
            if (outcome == Outcome.Failed) await balances.Resync(Currency.Coins);
            else if (outcome == Outcome.Done)
                Earn(rewards.Find(static reward => reward.type == "goldCoins")?.count ?? 0);
        }
        while (TreasureChest.CurrentStage is { IsFull: true } or { Openable: > 0 })
        {
            // Read before opening, because the keys spent are found by comparing with the count
            // afterwards.
            int keys = Player.Heirlooms.keyCount;
            bool isSmall = !TreasureChest.CurrentStage.IsFull;
            // Without rewards the loop must end, or it would try the same stage again and again.
            if (await TreasureChest.Open() is not (_, { } rewards))
            {
                await balances.Resync(Currency.Tickets, Currency.Keys, Currency.Parts);
                break;
            }
            if (isSmall) report.Chests += (keys - Player.Heirlooms.keyCount) / ChestStage.KeysPerChest;
            // Negative when keys were spent: 12 before and 2 after give -10.
            balances.AddChange(Currency.Keys, Player.Heirlooms.keyCount - keys);
            // The type "cash" is what the tracker calls Tickets. First throws if there is none, so
            // each opening has to bring such a reward.
            balances.AddChange(Currency.Tickets, rewards.First(static reward => reward.type == "cash").count);
            balances.AddChange(Currency.Parts, rewards.OfType<RewardInheritInfo>().Sum(static part => part.count));
        }
    }

    /// <summary>Buys heroes first, then skins. Upgrades heirlooms for tickets.</summary>
    async Task SpendCoins()
    {
        // Skins get their turn only when no hero is left to buy for coins. The cheapest hero is
        // chosen even if it is too dear, and then the loop ends: with 500 coins, a hero for 800
        // and a skin for 300, nothing is bought and the player saves.
        while ((ChooseOffer(ShopCatalogue.GetHeroes()) ?? ChooseOffer(ShopCatalogue.GetSkins())) is { } offer
            && offer.Coins <= Player.Coin)
        {
            var purchase = Execute(new BuyItem(offer.Kind, offer.Key, WithVouchers: false, offer.Coins));
            // An offer that wasn't bought would be chosen again at once, so the loop stops here.
            if (!await Pay(Currency.Coins, offer.Coins, purchase)) break;
            if (offer.Type == UnlockType.Skin) report.Skins++;
            else if (report.FirstHeroDay == 0) report.FirstHeroDay = report.Days;
        }
        while (FindUpgrade() is { } plan)
            if (!await Upgrade(plan, Currency.Tickets, plan.Cash)) break;

        // Here the price is part of the filter, unlike with offers: the result is the cheapest
        // upgrade that the tickets cover.
        static UpgradePlan? FindUpgrade() => Player.Heirlooms.infos.Where(HeirloomLevel.CanUpgrade)
            .Select(UpgradePlan.CreateForHeirloom).Where(static plan => !plan.IsEmpty && plan.Cash <= Player.Cash)
            .MinBy(static plan => plan.Cash);

        static Offer? ChooseOffer(List<Offer> offers) =>
            offers.Where(static offer => offer.Coins > 0 && !offer.IsOwned).MinBy(static offer => offer.Coins);
    }

    static async Task<Outcome> Execute<T>(PlayerAction<T> action) => (await Store.Execute(action)).Outcome;

    async Task<bool> Upgrade(UpgradePlan plan, Currency currency, int price)
    {
        // Must be counted before the request starts, because the parts used are the difference: 30
        // before and 10 after change the balance by -20.
        long partsBefore = CountParts();
        var purchase = Execute(plan.CreateRequest(withVouchers: currency == Currency.Vouchers));
        if (!await Pay(currency, price, purchase)) return false;
        balances.AddChange(Currency.Parts, CountParts() - partsBefore);
        return true;

        static long CountParts() => Player.Heirlooms.infos.Sum(static heirloom => (long)heirloom.debris);
    }

    /// <summary>
    /// Books a purchase that the caller has already started. Done subtracts the price, Failed
    /// reloads the currency and also the parts, which an upgrade uses up, and any other outcome
    /// leaves the balances as they are. Callers stop buying on false.
    /// </summary>
    async Task<bool> Pay(Currency currency, int price, Task<Outcome> purchase)
    {
        var outcome = await purchase;
        if (outcome == Outcome.Done) balances.AddChange(currency, -price);
        else if (outcome == Outcome.Failed) await balances.Resync(currency, Currency.Parts);
        return outcome == Outcome.Done;
    }

    /// <summary>
    /// Visits the cat. Once a day is enough, because the server's clock hardly advances while the player is online.
    /// </summary>
    async Task LookAfterCat()
    {
        // The differences below rely on this object keeping the balances from before the visit.
        var home = Player.petInfo;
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
        public PetInfo Info => Player.petInfo;

        /// <summary>
        /// Turns every outcome but Done into an exception, which ends the visit at the first action
        /// that didn't succeed and leads to the reload in LookAfterCat.
        /// </summary>
        public async Task<T> Apply<T>(PlayerAction<T> action) =>
            await Store.Execute(action) is (Outcome.Done, var result) ? result!
                : throw new CloudException(CloudError.NoResponse, $"{action} wasn't done");
    }
}
