namespace Velmora.Server;

/// <summary>Gives players what lies in their letters: each gift once.</summary>
sealed class Letters(RowStore store, Deeds deeds)
{
    public void Open(Desk desk) => desk.Changes<TakeLetter, Done<Gift>>(async (who, take, work) =>
    {
        await store.Lock<Account>(work, of: who);
        if (await store.Lock<PlayerMail>(work, take.Id) is not { } row || row.Owner != who)
            throw new CloudException(Refused.NotFound, "there is no such letter");
        var letter = row.As<PlayerMail>();
        if (letter.isReceive) throw new CloudException(Refused.Already, "it has been taken");
        var gift = TakeLetter.GiftIn(letter) ?? throw new CloudException(Refused.NotAvailable, "this is nothing that the game knows");
        await store.Keep(work, PlayerMail.Class, who, row, new Fields { [nameof(letter.isReceive)] = true, [nameof(letter.type)] = 1 });
        return await deeds.Do(work, who, nameof(TakeLetter), [], books => books.Give(gift));
    });
}
