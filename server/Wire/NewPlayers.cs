using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>
/// The connected accounts that haven't played a match yet. One IP address can create any number of them.
/// </summary>
sealed class NewPlayers
{
    readonly ConcurrentDictionary<string, string> addressByAccount = [];
    readonly ConcurrentDictionary<string, int> countByAddress = [];

    public void Add(string account, string ipAddress)
    {
        if (addressByAccount.TryAdd(account, ipAddress))
            countByAddress.AddOrUpdate(ipAddress, 1, static (_, count) => count + 1);
    }

    public void Remove(string account)
    {
        if (!addressByAccount.TryRemove(account, out string? ipAddress)) return;
        if (countByAddress.AddOrUpdate(ipAddress, 0, static (_, count) => count - 1) == 0)
            countByAddress.TryRemove(new(ipAddress, 0));
    }

    /// <summary>
    /// Returns how many new accounts have the same IP address as this account, including this one. Returns 0 if the
    /// account isn't new.
    /// </summary>
    public int CountAtAddressOf(string account) =>
        addressByAccount.TryGetValue(account, out string? ipAddress) ? countByAddress.GetValueOrDefault(ipAddress) : 0;
}
