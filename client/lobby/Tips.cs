namespace Velmora.Client.Lobby;

/// <summary>
/// The texts for players who wait for a match: first the number of players in the lobby, then advice in random order.
/// </summary>
public sealed class Tips(Random random)
{
    static readonly string[] advice =
    [
        "注意分散站位", "尽量不要独享兵线", "英雄位移过程中免疫控制", "法师普攻附带法术攻击50%的伤害", "攻击速度上限为{mostAttackSpeed}", "冷却缩减上限为{mostCooldown}",
        "等待队友一起清理兵线，最大化团队收益", "装备同名被动不可叠加", "抢升2级是第一波团战胜利的关键", "尽量避免少人时进行团战", "根据阵容搭配选择合适的出装",
        "没有兵线等待清理时，建议及时回城补满状态", "坦克英雄团战时注意保护后排", "发起进攻前，先观察队友位置是否能跟上", "刺客英雄建议等待队友开团后再切入",
        "刺客英雄优先攻击敌方输出英雄", "优先集火秒掉一人，可以建立多打少的优势"
    ];

    public const int PlayerCountLine = 0;

    readonly string[] shuffledAdvice = [.. advice];
    int nextIndex;

    public void Restart()
    {
        nextIndex = 0;
        random.Shuffle(shuffledAdvice);
    }

    /// <summary>Returns the number of the next text.</summary>
    public int Next()
    {
        int line = nextIndex % (shuffledAdvice.Length + 1);
        nextIndex++;
        return line;
    }

    /// <param name="lobbyPlayerCount">number of players in the lobby, which may change while the text is shown</param>
    public string GetText(int line, int lobbyPlayerCount)
    {
        if (line != PlayerCountLine) return MenuManager.Localization(shuffledAdvice[line - 1]);
        if (lobbyPlayerCount <= SearchProgress.MaxHiddenPlayerCount) return MenuManager.Localization("对战小贴士");
        return $"{MenuManager.Localization("当前大厅人数")}{LocalizationUtil.Colon}{lobbyPlayerCount}";
    }
}
