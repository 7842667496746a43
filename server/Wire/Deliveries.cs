namespace Velmora.Server;

/// <summary>
/// What is on its way to players who take their time, by the address that it goes to. It lies in the memory that matches need,
/// too: whoever doesn't take it is cut off.
/// </summary>
sealed class Deliveries
{
    sealed record Parcel(Visitor To, House House, long Size);

    sealed class House
    {
        public long Waiting;
        public readonly LinkedList<Parcel> Parcels = [];
    }

    readonly Dictionary<string, House> houses = [];

    /// <summary>Ends when the player's device has it, or never will.</summary>
    public async Task Follow(Visitor to, Task sent, long size)
    {
        if (sent.IsCompletedSuccessfully) return;
        var parcel = Add(to, size);
        try { await sent.WaitAsync(Limits.LongestDelivery); }
        catch (Exception) { to.Close(); }
        Remove(parcel);
    }

    LinkedListNode<Parcel> Add(Visitor to, long size)
    {
        lock (houses)
        {
            if (!houses.TryGetValue(to.From, out var house)) houses[to.From] = house = new();
            var parcel = house.Parcels.AddLast(new Parcel(to, house, size));
            house.Waiting += size;
            if ((to.Waiting += size) > Limits.Undelivered.Account) to.Close();
            for (var oldest = house.Parcels.First!; house.Waiting > Limits.Undelivered.House && oldest != parcel; oldest = house.Parcels.First!)
            {
                oldest.Value.To.Close();
                Forget(oldest);
            }
            return parcel;
        }
    }

    void Remove(LinkedListNode<Parcel> parcel)
    {
        lock (houses)
            if (parcel.List != null) Forget(parcel);
    }

    void Forget(LinkedListNode<Parcel> parcel)
    {
        var (to, house, size) = parcel.Value;
        house.Parcels.Remove(parcel);
        (house.Waiting, to.Waiting) = (house.Waiting - size, to.Waiting - size);
        if (house.Parcels.Count == 0) houses.Remove(to.From);
    }
}
