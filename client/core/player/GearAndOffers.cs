namespace Velmora.Client.Core;

// Records that the cloud keeps by these very names.

/// <summary>A hero on offer for vouchers.</summary>
public sealed class Discount
{
    public string name = "";
    public int currentPrice, originalPrice;
}

/// <summary>What a hero's skins cost.</summary>
public sealed class Skin
{
    public string heroName = "";
    public List<SkinInfo> skins = [];
}

/// <param name="name">"HERO_1" is the hero's first skin</param>
/// <param name="price">in coins; below 0 it isn't sold, and <paramref name="describe"/> says how to get it</param>
public readonly record struct SkinInfo(string name, string describe, int price, int voucher);

/// <summary>A week of the season pass.</summary>
public sealed class WeeklyBattlePassTask
{
    public List<BattlePassTaskInfo> taskInfos = [];
    public int exp;
    public bool isSignin;
}

public sealed class BattlePassTaskInfo
{
    public string id = "";
    public int progress, count;
}
