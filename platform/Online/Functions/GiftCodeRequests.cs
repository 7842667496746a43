namespace Velmora.Online;

/// <summary>A request to redeem a gift code.</summary>
public sealed record RedeemGiftCode([MaxSize(100)] string Code) : IChange<GiftCodeResult>;

/// <param name="Error">
/// 0: the player has the rewards. 1: the player must play first. Other numbers are error codes of the store's service.
/// </param>
public sealed record GiftCodeResult(int Error, GiftCodeReward[] Prizes);

public sealed record GiftCodeReward(string name, int number);
