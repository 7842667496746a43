using System.Globalization;
using Velmora.Sim;

namespace Velmora.Client.Social;

/// <summary>A letter, and what lies in it. What it says about its state is what the server has confirmed.</summary>
public sealed class Mail
{
    public enum Gift { None, Coins, Hero, Skin }

    const string Gold = "<color=#FED702>";

    readonly Row row;
    readonly string reward;

    public Mail(Row row)
    {
        (this.row, reward) = (row, row.Text("rewardContent"));
        (IsOpen, IsReceived, Kind) = (row.Int("type") == TapDataStorage.OpenedMail, row.Flag("isReceive"), (Gift)row.Int("rewardType"));
        if (Kind == Gift.Coins && int.TryParse(reward, NumberStyles.None, CultureInfo.InvariantCulture, out int coins)) Coins = coins;
        string[] skin = reward.Split('_');
        if (Kind is Gift.Hero or Gift.Skin) Hero = GameData.Heroes.FirstOrDefault(hero => hero.HeroName == skin[0]);
        if (Kind == Gift.Skin && skin.Length == 2 && int.TryParse(skin[1], NumberStyles.None, CultureInfo.InvariantCulture, out int number) && number <= Hero?.Skins.Length) Skin = number;
    }

    public string Id => row.Id;
    public Gift Kind { get; }
    public bool IsOpen { get; set; }
    public bool IsReceived { get; set; }
    public bool HasReward => Kind != Gift.None;
    public bool IsWaiting => HasReward && !IsReceived;
    public string Reward => reward;
    public int Coins { get; }
    public HeroInfo? Hero { get; }

    /// <summary>From 1 on.</summary>
    public int Skin { get; }

    /// <summary>What lies in it is something that the game knows.</summary>
    public bool IsKnown => Kind switch { Gift.Coins => Coins > 0, Gift.Hero => Hero != null, Gift.Skin => Skin > 0, _ => false };

    /// <summary>This player's clock.</summary>
    public DateTime Time => TimeZoneInfo.ConvertTimeFromUtc(row.CreatedAt, TimeZoneInfo.Local);

    public string Title => MenuManager.Localization(row.Text("title"));

    public string Date(DateTime now) => DateTimeUtil.DayAndClock(Time, now);

    /// <summary>What is written in it. The answer to a report is put together from what came of it.</summary>
    public string Content
    {
        get
        {
            string key = row.Text("key"), date = Mark(Time.ToString("yyyy-MM-dd HH:mm", CultureInfo.InvariantCulture)), mode = Mark(MenuManager.Localization(row.Text("gameMode")));
            string reasons = Mark(string.Join('/', row.Text("accusationType").Split('/').Select(MenuManager.Localization)));
            string target = row.Has("targetName") ? Mark(row.Text("targetName")) : "", deducted = Number("deductScore"), total = Number("deductTotalScore");
            string[]? values = key switch
            {
                "举报反馈1" => [date, mode, reasons, deducted, total],
                "举报反馈2" => [date, mode, target],
                "举报反馈3" => [date, mode, target, reasons, deducted, total],
                "举报反馈4" => [date, mode, reasons, deducted],
                _ => null
            };
            return values == null ? MenuManager.Localization(row.Text("content")) : string.Format(CultureInfo.InvariantCulture, MenuManager.Localization(key), values);
        }
    }

    string Number(string field) => row.Has(field) ? Mark(Numbers.Of(row.Int(field))) : "0";
    static string Mark(string words) => Gold + Typed.Line(words) + "</color>";
}
