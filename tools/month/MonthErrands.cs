/*
 * Claims the player's gifts, mail and rewards, spends coins and tickets, and cares for the cat,
 * while booking the changes in tally. The amounts come from the server's answers, or from
 * comparing values before and after a step. Outcome.Failed leaves open whether the server acted,
 * because a lost response can hide a finished deed. The code then calls tally.Look for the
 * currencies concerned instead of assuming an amount. Purchases go through Pay, and Raise adds the
 * parts that an upgrade uses.
 */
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
        if (SignInView.Days is { Next: { } day })
        {
            var (outcome, got) = await Store.Do(new ClaimDay(day));
            if (outcome == Outcome.Failed) await tally.Look(Currency.Coins);
            else if (got is { Kind: GiftKind.Coins }) Earn(got.Count);
        }
        if (!DailyGift.IsReceived)
            if (await DailyGift.Claim() is (not Outcome.Failed, var coins)) Earn(coins);
            else await tally.Look(Currency.Coins);
    }

    async Task TakeLetters()
    {
        var mails = new MailBox(static _ => { });
        await mails.Load();
        // ToArray fixes the list of unread mails first, because the filter is lazy and opening a
        // mail could change what it yields.
        foreach (var mail in mails.Mails.Where(static mail => !mail.IsOpen).ToArray()) mails.Open(mail);
        var gifts = (await mails.Take(mails.Mails)).Money;
        report.Letters += gifts.Count;
        // Bypasses Earn, so coins from mail count for the balance but not for report.Coins.
        tally.Note(Currency.Coins, gifts.Sum(static gift => gift.Count));
        if (mails.HasRewards) await tally.Look(Currency.Coins);
    }

    async Task TakeRewards()
    {
        if (Player.todaysChallenges is { } day
            && day.challenges.Where(static task => task.IsWaiting).Select(static task => task.challengeId).ToArray() is { Length: > 0 } done)
        {
            var (paid, tasks) = await Store.Do(new TakeTasks(day.day, done));
            Earn(tasks?.Coins ?? 0);
            tally.Note(Currency.Vouchers, tasks?.Vouchers ?? 0);
            if (paid == Outcome.Failed) await tally.Look(Currency.Coins, Currency.Vouchers);
        }

        var season = BattlePassManager.Instance;
        await season.Signin();
        if (season.Open is { Length: > 0 } open)
        {
            var (outcome, got) = await season.ClaimRewards(open);
            if (outcome == Outcome.Failed) await tally.Look(Currency.Coins);
            else if (outcome == Outcome.Done) Earn(got.Find(static reward => reward.type == "goldCoins")?.count ?? 0);
        }
        while (TreasureChest.Now is { IsFull: true } or { Openable: > 0 })
        {
            int keys = Player.Gear.keyCount;
            // Must be read before Open, which can change the chest's state. A full chest isn't
            // counted in report.Chests, even if small ones are openable, too.
            bool isSmall = !TreasureChest.Now.IsFull;
            if (await TreasureChest.Open() is not (_, { } got))
            {
                await tally.Look(Currency.Tickets, Currency.Keys, Currency.Parts);
                // Without this, a chest that stays openable after a failure would keep the loop
                // running.
                break;
            }
            if (isSmall) report.Chests += (keys - Player.Gear.keyCount) / ChestStage.KeysOfChest;
            tally.Note(Currency.Keys, Player.Gear.keyCount - keys);
            // First throws if a chest holds no "cash" entry.
            tally.Note(Currency.Tickets, got.First(static reward => reward.type == "cash").count);
            tally.Note(Currency.Parts, got.OfType<RewardInheritInfo>().Sum(static part => part.count));
        }
    }

    /// <summary>Buys heroes first, then skins.</summary>
    async Task Spend()
    {
        // Skins get a turn only when no hero is left to buy. With 900 coins, a cheapest hero at
        // 1000 and a skin at 500, the player buys nothing and saves.
        while ((Wish(Assortment.Heroes()) ?? Wish(Assortment.Skins())) is { } offer && offer.Coins <= Player.Coin)
        {
            if (!await Pay(Currency.Coins, offer.Coins, Do(new Buy(offer.Kind, offer.Key, WithVouchers: false, offer.Coins)))) break;
            if (offer.Type == UnlockType.Skin) report.Skins++;
            else if (report.FirstHero == 0) report.FirstHero = report.Days;
        }
        // The condition does all the work: each round picks the cheapest affordable upgrade anew,
        // since the last one changed tickets and gear. A failed upgrade ends the loop.
        while (Player.Gear.infos.Where(GearLevel.CanRise).Select(UpgradePlan.OfPiece).Where(static plan => !plan.IsNothing && plan.Cash <= Player.Cash)
            .MinBy(static plan => plan.Cash) is { } plan
            && await Raise(plan, Currency.Tickets, plan.Cash)) { }

        static Offer? Wish(List<Offer> offers) => offers.Where(static offer => offer.Coins > 0 && !offer.IsOwned).MinBy(static offer => offer.Coins);
    }

    static async Task<Outcome> Do<T>(Deed<T> deed) => (await Store.Do(deed)).Outcome;

    /// <summary>
    /// Parts are counted before the request starts, so the difference is what the upgrade changed.
    /// If it fails, Pay has already looked at the parts.
    /// </summary>
    async Task<bool> Raise(UpgradePlan plan, Currency what, int price)
    {
        long had = Parts();
        if (!await Pay(what, price, Do(plan.Paid(withVouchers: what == Currency.Vouchers)))) return false;
        tally.Note(Currency.Parts, Parts() - had);
        return true;

        // The cast matters, because Sum over int throws on overflow.
        static long Parts() => Player.Gear.infos.Sum(static piece => (long)piece.debris);
    }

    /// <summary>
    /// The request is already running when it arrives here as a task. A price of 300 is noted as
    /// -300, and only if the outcome is Done; callers stop buying on false.
    /// </summary>
    async Task<bool> Pay(Currency what, int price, Task<Outcome> paying)
    {
        var outcome = await paying;
        if (outcome == Outcome.Done) tally.Note(what, -price);
        else if (outcome == Outcome.Failed) await tally.Look(what, Currency.Parts);
        return outcome == Outcome.Done;
    }

    /// <summary>Only once a day, because the server's clock doesn't advance during the player's visit.</summary>
    async Task LookAfterCat()
    {
        var (home, player) = (Player.petInfo, new PetPlayer(new PetDoor(), report.Pet));
        player.Count();
        try
        {
            await player.Visit(away: 24);
            tally.Note(Currency.Diamonds, player.Diamonds - home.diamond);
            tally.Note(Currency.Goldfish, player.Goldfish - home.goldfish);
            tally.Note(Currency.Silverfish, player.Silverfish - home.silverfish);
        }
        catch (CloudException) { await tally.Look(Currency.Diamonds, Currency.Goldfish, Currency.Silverfish); }
        player.EndDay();
    }

    /// <summary>
    /// Turns each outcome except Done into an exception, so that a visit doesn't continue with a
    /// missing result and LookAfterCat can react in one place.
    /// </summary>
    sealed class PetDoor : IPetDoor
    {
        public PetInfo Info => Player.petInfo;

        public async Task<T> Do<T>(Deed<T> deed) =>
            await Store.Do(deed) is (Outcome.Done, var got) ? got! : throw new CloudException(Refused.NoAnswer, $"{deed} wasn't done");
    }
}
