/*
 * Marks a mail as received and then has Deeds credit its gift to the player, both through the same
 * work.
 */
namespace Velmora.Server;

/// <summary>The service that hands out the rewards in players' mail, once each.</summary>
sealed class Letters(RowStore store, Deeds deeds)
{
    public void Open(Desk desk) => desk.Changes<TakeLetter, Done<Gift>>(async (who, take, work) =>
    {
        // Do locks the account first too, so the order stays the same, and a player's simultaneous
        // requests wait here before they read isReceive.
        await store.Lock<Account>(work, of: who);
        if (await store.Lock<PlayerMail>(work, take.Id) is not { } row || row.Owner != who)
            throw new CloudException(Refused.NotFound, "there is no such mail");
        var letter = row.As<PlayerMail>();
        if (letter.isReceive) throw new CloudException(Refused.Already, "the reward has been taken before");
        var gift = TakeLetter.GiftIn(letter) ?? throw new CloudException(Refused.NotAvailable, "the mail contains an unknown reward");
        await store.Keep(work, PlayerMail.Class, who, row, new Fields { [nameof(letter.isReceive)] = true, [nameof(letter.type)] = 1 });
        // Even with an empty list, Do loads the account and the prices.
        return await deeds.Do(work, who, nameof(TakeLetter), [], books => books.Give(gift));
    });
}
