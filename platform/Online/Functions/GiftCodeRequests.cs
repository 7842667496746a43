namespace Velmora.Online;

/// <summary>A request to redeem a gift code.</summary>
public sealed record ExchangeCode([Most(100)] string Code) : IChange<CodeAnswer>;

/// <param name="Error">0: the player has the rewards. 1: the player must play first. Others are the error codes of the store's service.</param>
public sealed record CodeAnswer(int Error, Prize[] Prizes);

public sealed record Prize(string name, int number);
