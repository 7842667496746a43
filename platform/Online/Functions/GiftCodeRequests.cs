namespace Velmora.Online;

/// <summary>Exchanges a gift code for its prizes.</summary>
public sealed record ExchangeCode([Most(100)] string Code) : IChange<CodeAnswer>;

/// <param name="Error">0: the prizes are the player's; otherwise why not, in the numbers of the store platform's service, or 1: he has to play first</param>
public sealed record CodeAnswer(int Error, Prize[] Prizes);

public sealed record Prize(string name, int number);
