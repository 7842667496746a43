using System.Globalization;
using Velmora.Sim;

namespace Velmora.Client.Social;

/// <summary>A letter, and what lies in it. What it says about its state is what the server has confirmed.</summary>
public sealed class Mail
{
    public enum Gift { None, Coins, Hero, Skin, Vouchers }

    const string Gold = "<color=#FED702>";

    readonly Row row;
    readonly PlayerMail letter;
    readonly string reward;

    public Mail(Row row)
    {
        (this.row, letter) = (row, row.As<PlayerMail>());
        (reward, IsOpen, IsReceived, Kind) = (letter.rewardContent, letter.type == TapDataStorage.OpenedMail, letter.isReceive, (Gift)letter.rewardType);
        if (IsMoney && int.TryParse(reward, NumberStyles.None, CultureInfo.InvariantCulture, out int count)) Count = count;
        string[] skin = reward.Split('_');
        if (Kind is Gift.Hero or Gift.Skin) Hero = GameData.Heroes.FirstOrDefault(hero => hero.HeroName == skin[0]);
        if (Kind == Gift.Skin && skin.Length == 2 && int.TryParse(skin[1], NumberStyles.None, CultureInfo.InvariantCulture, out int number)
            && number <= Hero?.Skins.Length)
            Skin = number;
    }

    public string Id => row.Id;
    public Gift Kind { get; }
    public bool IsOpen { get; set; }
    public bool IsReceived { get; set; }
    public bool HasReward => Kind != Gift.None;
    public bool IsWaiting => HasReward && !IsReceived;
    public string Reward => reward;
    public bool IsMoney => Kind is Gift.Coins or Gift.Vouchers;
    public int Count { get; }
    public HeroInfo? Hero { get; }

    /// <summary>From 1 on.</summary>
    public int Skin { get; }

    /// <summary>What lies in it is something that the game knows.</summary>
    public bool IsKnown => Kind switch { Gift.Coins or Gift.Vouchers => Count > 0, Gift.Hero => Hero != null, Gift.Skin => Skin > 0, _ => false };

    /// <summary>This player's clock.</summary>
    public DateTime Time => DateTimeUtil.Local(row.CreatedAt);

    public string Title => Known(letter.title);

    public string Date(DateTime now) => DateTimeUtil.DayAndClock(Time, now);

    /// <summary>What is written in it. The answer to a report is put together from what came of it.</summary>
    public string Content
    {
        get
        {
            string date = Mark(Time.ToString("yyyy-MM-dd HH:mm", CultureInfo.InvariantCulture)), mode = Mark(Known(letter.gameMode ?? ""));
            string reasons = Mark(string.Join('/', (letter.accusationType ?? "").Split('/').Select(Known)));
            string target = letter.targetName is { } name ? Mark(name) : "", deducted = Number(letter.deductScore), total = Number(letter.deductTotalScore);
            string[]? values = letter.key switch
            {
                "举报反馈1" => [date, mode, reasons, deducted, total],
                "举报反馈2" => [date, mode, target],
                "举报反馈3" => [date, mode, target, reasons, deducted, total],
                "举报反馈4" => [date, mode, reasons, deducted],
                _ => null
            };
            return values == null ? Known(letter.content)
                : string.Format(CultureInfo.InvariantCulture, MenuManager.Localization(letter.key!), values);
        }
    }

    /// <summary>Operators write letters of their own.</summary>
    static string Known(string text) => LocalizationUtil.Known(text) ?? text;

    static string Number(int? score) => score is { } known ? Mark(Numbers.Of(known)) : "0";
    static string Mark(string words) => Gold + Typed.Line(words) + "</color>";
}
