namespace Velmora.Server;

/// <summary>
/// Limits wrong gift codes, because words and short codes could be guessed. Correct codes don't count, even if a whole
/// school redeems them.
/// </summary>
sealed class WrongCodeLimiter(QuotaTracker quotas, ConnectedPlayers players)
{
    /// <exception cref="CloudException">
    /// The player, or other players at the same IP address, have tried too many wrong codes.
    /// </exception>
    public void ThrowIfLimited(string account)
    {
        if (quotas.GetDelay(Limits.WrongGiftCodes, account, players.GetIpAddress(account)) > TimeSpan.Zero)
            throw new CloudException(CloudError.RateLimited, "too many wrong gift codes");
    }

    public void CountWrongCode(string account) =>
        quotas.AddUsage(Limits.WrongGiftCodes, account, players.GetIpAddress(account), 1);
}
