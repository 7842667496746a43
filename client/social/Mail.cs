using System.Globalization;
using Velmora.Sim;

namespace Velmora.Client.Social;

/// <summary>A mail to the player. It may contain a reward.</summary>
public sealed class Mail
{
    /// <summary>The kinds of rewards, by the numbers that the server stores.</summary>
    public enum RewardType { None, Coins, Hero, Skin, Vouchers }

    const string GoldColourTag = "<color=#FED702>";

    readonly Row row;
    readonly PlayerMail mail;
    readonly string reward;

    public Mail(Row row)
    {
        this.row = row;
        mail = row.As<PlayerMail>();
        reward = mail.rewardContent;
        IsOpen = mail.type == PlayerMail.Opened;
        IsReceived = mail.isReceive;
        Kind = (RewardType)mail.rewardType;
        if (IsMoney && int.TryParse(reward, NumberStyles.None, CultureInfo.InvariantCulture, out int count))
            Count = count;
        string[] rewardParts = reward.Split('_');
        if (Kind is RewardType.Hero or RewardType.Skin)
            Hero = GameData.Heroes.FirstOrDefault(hero => hero.HeroName == rewardParts[0]);
        if (Kind == RewardType.Skin && rewardParts.Length == 2
            && int.TryParse(rewardParts[1], NumberStyles.None, CultureInfo.InvariantCulture, out int number)
            && number <= Hero?.Skins.Length)
            Skin = number;
    }

    public string Id => row.Id;
    public RewardType Kind { get; }
    public bool IsOpen { get; set; }
    public bool IsReceived { get; set; }
    public bool HasReward => Kind != RewardType.None;
    public bool HasUnclaimedReward => HasReward && !IsReceived;

    /// <summary>The reward as the server stores it: a number, or the key of a hero or skin.</summary>
    public string Reward => reward;
    public bool IsMoney => Kind is RewardType.Coins or RewardType.Vouchers;
    public int Count { get; }
    public HeroInfo? Hero { get; }

    /// <summary>Number of the skin, from 1.</summary>
    public int Skin { get; }

    /// <summary>Whether this version of the client knows the reward.</summary>
    public bool IsKnown => Kind switch
    {
        RewardType.Coins or RewardType.Vouchers => Count > 0,
        RewardType.Hero => Hero != null,
        RewardType.Skin => Skin > 0,
        _ => false
    };

    /// <summary>When the mail was sent, in local time.</summary>
    public DateTime Time => DateTimeUtil.ToLocalTime(row.CreatedAt);

    public string Title => Translate(mail.title);

    public string FormatDate(DateTime localTime) => DateTimeUtil.FormatDayAndClock(Time, localTime);

    /// <summary>
    /// The text of the mail. For a mail about a player's report, the text is built from the result of the report.
    /// </summary>
    public string Content
    {
        get
        {
            string date = ColourGold(Time.ToString("yyyy-MM-dd HH:mm", CultureInfo.InvariantCulture));
            string mode = ColourGold(Translate(mail.gameMode ?? ""));
            string reasons = ColourGold(string.Join('/', (mail.accusationType ?? "").Split('/').Select(Translate)));
            string target = mail.targetName is { } name ? ColourGold(name) : "";
            string deducted = FormatScore(mail.deductScore), total = FormatScore(mail.deductTotalScore);
            string[]? values = mail.key switch
            {
                "举报反馈1" => [date, mode, reasons, deducted, total],
                "举报反馈2" => [date, mode, target],
                "举报反馈3" => [date, mode, target, reasons, deducted, total],
                "举报反馈4" => [date, mode, reasons, deducted],
                "举报反馈5" => [date, mode, target, reasons],
                _ => null
            };
            return values == null ? Translate(mail.content)
                : string.Format(CultureInfo.InvariantCulture, MenuManager.Localization(mail.key!), values);
        }
    }

    /// <summary>
    /// Returns the translation of a text. If there is none, returns the text itself, because operators also write
    /// mails.
    /// </summary>
    static string Translate(string text) => LocalizationUtil.FindTranslation(text) ?? text;

    static string FormatScore(int? score) => score is { } points ? ColourGold(Numbers.Format(points)) : "0";

    /// <summary>Returns the text in gold.</summary>
    static string ColourGold(string text) => GoldColourTag + PlayerText.ToSingleLine(text) + "</color>";
}
