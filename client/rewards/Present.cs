using System.Text.Json;

namespace Velmora.Client.Rewards;

/// <summary>Gives something to the player, together with the mark that he has taken it: both are written, or neither.</summary>
static class Present
{
    const int ForHero = 500, ForSkin = 3000;

    static UserManager Player => UserManager.Instance;

    /// <param name="marks">what says that it was taken; when all of that stands there already, nothing is given</param>
    /// <returns>and what he has got: coins in place of what he had before</returns>
    public static async Task<(Payment, RewardInfo)> Take(RewardInfo gift, params Change[] marks)
    {
        var look = gift as RewardHeroInfo;
        if (look != null && IsOwned(look)) (gift, look) = (InPlaceOf(look), null);
        var payment = await TapDataStorage.Instance.Pay(Balance.Coin, look != null ? 0 : -gift.count, look == null ? marks : With(marks, Unlocks(look)));
        if (payment == Payment.Done && look != null) Own(look);
        return (payment, gift);
    }

    public static bool IsOwned(RewardHeroInfo look) => look.skin == 0 ? look.hero.Price == null || Player.unlockHero.GetValueOrDefault(look.Key) : Player.unlockSkin.GetValueOrDefault(look.Key);

    /// <summary>Who has it already gets coins.</summary>
    public static RewardInfo InPlaceOf(RewardHeroInfo look) => RewardInfo.Coins(look.skin == 0 ? ForHero : ForSkin);

    public static void Own(RewardHeroInfo look) => (look.skin == 0 ? Player.unlockHero : Player.unlockSkin)[look.Key] = true;

    public static Dictionary<string, Dictionary<string, JsonElement>> Unlocks(RewardHeroInfo look) => (look.skin == 0 ? Unlock.Hero(look.Key) : Unlock.Skin(look.Key)).Put!;

    /// <summary>What he had before pays coins; this says so.</summary>
    public static string Says(RewardInfo wanted, RewardInfo got) => wanted.type == got.type ? "领取成功" : wanted.type == "skin" ? "皮肤已存在，奖励3000金币" : "英雄已存在，奖励500金币";

    // A call changes each row once.
    static Change[] With(Change[] marks, Dictionary<string, Dictionary<string, JsonElement>> unlocks) =>
        [(marks.FirstOrDefault(static change => change.Class == "UserForm") ?? new("UserForm")) with { Put = unlocks }, .. marks.Where(static change => change.Class != "UserForm")];
}
