using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>
/// The connected accounts that haven't played a match yet. One IP address can create any number of them.
/// </summary>
sealed class NewPlayers
{
    readonly ConcurrentDictionary<string, string> addresses = [];
    readonly ConcurrentDictionary<string, int> counts = [];

    public void Add(string account, string ipAddress)
    {
        if (addresses.TryAdd(account, ipAddress))
            counts.AddOrUpdate(ipAddress, 1, static (_, count) => count + 1);
    }

    public void Remove(string account)
    {
        if (!addresses.TryRemove(account, out string? ipAddress)) return;
        if (counts.AddOrUpdate(ipAddress, 0, static (_, count) => count - 1) == 0)
            counts.TryRemove(new(ipAddress, 0));
    }

    /// <summary>
    /// Returns how many new accounts have the same IP address as this account, including this one. Returns 0 if the
    /// account isn't new.
    /// </summary>
    public int CountAtAddressOf(string account) =>
        addresses.TryGetValue(account, out string? ipAddress) ? counts.GetValueOrDefault(ipAddress) : 0;
}
