using System.Globalization;

namespace Velmora.Client.Rewards;

/// <summary>
/// What coming back each day brings: seven special gifts first, and then coins, day after day, in rounds of seven. A day
/// that was missed is still the next one. Days are those of Beijing.
/// </summary>
public sealed class SignInDays(Row account, Row rewards)
{
    public const int Length = 7;

    static readonly string[] days = ["dayOne", "dayTwo", "dayThree", "dayFourth", "dayFive", "daySix", "daySeven"];
    static readonly DateTime firstEvent = new(2023, 9, 1);
    static readonly TimeSpan eventLasts = TimeSpan.FromDays(15);

    readonly string[] firstWeek = rewards.Text("firstWeekRewards").Split('&');

    static TapDataStorage Store => TapDataStorage.Instance;
    static string Today => DateTimeUtil.ShortDate(DateTimeUtil.GetBeiJingTime());

    /// <summary>Null: nobody knows.</summary>
    /// <param name="isFresh">asks the server, as another device may have been quicker</param>
    public static async Task<SignInDays?> Read(bool isFresh)
    {
        var account = await Store.GetUserData(userId: isFresh ? null : UserManager.Instance.ObjectId);
        var rewards = UserManager.Instance.signInRewardsData ?? await Cloud.OrNone(Store.GetSignInData);
        return account == null || rewards == null ? null : new(account, rewards);
    }

    public bool IsFirstWeek => account.Flag("isfirstWeekRewards");

    /// <summary>Something was claimed today, of either kind.</summary>
    public bool IsClaimedToday => account.Text("signInTime") == Today;

    /// <summary>How many of the seven have been claimed.</summary>
    public int Claimed => account.Int(IsFirstWeek ? "firstWeekRewardsSignInDay" : "signInDay");

    /// <summary>The day that can be claimed now, from 0; null: not today. Who is new needn't wait for tomorrow.</summary>
    public int? Next => !IsClaimedToday || IsFirstWeek && Claimed == 0 ? Claimed : null;

    /// <summary>Null: nothing that this game knows.</summary>
    public RewardInfo? GiftOf(int day)
    {
        if (!IsFirstWeek) return RewardInfo.Coins(rewards.Int(days[day]));
        if (day >= firstWeek.Length || firstWeek[day].Split(':') is not [var kind, var value]) return null;
        return kind == "金币" ? int.TryParse(value, NumberStyles.None, CultureInfo.InvariantCulture, out int coins) ? RewardInfo.Coins(coins) : null : RewardHeroInfo.Of(value);
    }

    /// <summary>When the first week's gifts are on; empty once that is over. They can still be claimed then.</summary>
    public string Period
    {
        get
        {
            var begun = account.CreatedAt.AddHours(8);
            var (start, now) = (begun > firstEvent ? begun : firstEvent, DateTimeUtil.GetBeiJingTime());
            return now > start + eventLasts ? "" : string.Format(CultureInfo.InvariantCulture, "{0}：{1:yyyy.MM.dd}~{2:yyyy.MM.dd}", MenuManager.Localization("活动时间"), start, start + eventLasts);
        }
    }

    /// <summary>Marks today and gives its present in one.</summary>
    /// <returns>what was to be had, and what came: null when nothing did</returns>
    public static async Task<(Payment Payment, RewardInfo? Wanted, RewardInfo? Got)> Claim()
    {
        if (await Read(isFresh: true) is not { } now) return (Payment.Failed, null, null);
        if (now.Next is not { } day) return (Payment.Already, null, null);
        if (now.GiftOf(day) is not { } gift) return (Payment.Failed, null, null);
        var (payment, got) = await Present.Take(gift, new Change("UserForm") { Set = now.After(day + 1) });
        return (payment, gift, payment == Payment.Done ? got : null);
    }

    Fields After(int claimed) => IsFirstWeek
        ? new() { ["isfirstWeekRewards"] = claimed < Length, ["firstWeekRewardsSignInDay"] = claimed, ["signInTime"] = Today }
        : new() { ["signInDay"] = claimed % Length, ["signInTime"] = Today };
}
