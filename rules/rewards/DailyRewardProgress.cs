using System.Globalization;
using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// The daily rewards for signing in: first seven special rewards, then coins in rounds of seven days. Players who miss
/// a day don't lose a reward. Days are in Beijing time.
/// </summary>
public sealed class DailyRewardProgress(Account account, DateTime accountCreationTime, SignInRewards rewards,
    DateTime beijingTime)
{
    /// <summary>Number of days in a round.</summary>
    public const int Length = 7;

    static readonly DateTime firstEvent = Beijing.ToUtc(new(2023, 9, 1));
    static readonly TimeSpan eventLength = TimeSpan.FromDays(15);

    readonly string[] firstWeek = rewards.firstWeekRewards.Split('&');

    public bool IsFirstWeek => account.isfirstWeekRewards;

    /// <summary>Whether the player has claimed a reward today, special or not.</summary>
    public bool IsClaimedToday => account.signInTime.Includes(beijingTime);

    /// <summary>Number of rewards that the player has claimed in this round.</summary>
    public int ClaimedCount => IsFirstWeek ? account.firstWeekRewardsSignInDay : account.signInDay;

    /// <summary>
    /// The number of the reward that the player can claim now, from 0; null if there is none today. New players can
    /// claim their first reward at once.
    /// </summary>
    public int? NextReward => !IsClaimedToday || IsFirstWeek && ClaimedCount == 0 ? ClaimedCount : null;

    /// <summary>Returns the reward of a day; null if the data contain none that is valid.</summary>
    public Reward? GetReward(int day)
    {
        if (!IsFirstWeek) return new(RewardKind.Coins, rewards.Coins[day]);
        if (day >= firstWeek.Length || firstWeek[day].Split(':') is not [var kind, var value]) return null;
        if (kind != "金币") return Reward.HeroOrSkin(value);
        bool isNumber = int.TryParse(value, NumberStyles.None, CultureInfo.InvariantCulture, out int coins);
        return isNumber ? new(RewardKind.Coins, coins) : null;
    }

    /// <summary>
    /// The period that the client shows for the special rewards, in UTC; null when the period is over. Players can
    /// claim these rewards even later.
    /// </summary>
    public (DateTime From, DateTime To)? EventPeriod
    {
        get
        {
            var start = accountCreationTime > firstEvent ? accountCreationTime : firstEvent;
            return Beijing.ToUtc(beijingTime) > start + eventLength ? null : (start, start + eventLength);
        }
    }

    internal void SetClaimed(int claimedCount)
    {
        account.signInTime = account.signInTime.With(beijingTime);
        if (!IsFirstWeek)
        {
            account.signInDay = claimedCount % Length;
            return;
        }
        account.firstWeekRewardsSignInDay = claimedCount;
        account.isfirstWeekRewards = claimedCount < Length;
    }
}

/// <summary>The rewards of each day. All players share this row.</summary>
public sealed class SignInRewards : IRow
{
    public static string Class => "SignInData";

    /// <summary>The special rewards, such as "英雄:虎妞&amp;金币:300&amp;皮肤:圣女_1".</summary>
    public string firstWeekRewards = "";

    /// <summary>Coins for each day after the first week.</summary>
    public int dayOne, dayTwo, dayThree, dayFourth, dayFive, daySix, daySeven;

    [JsonIgnore] public int[] Coins => [dayOne, dayTwo, dayThree, dayFourth, dayFive, daySix, daySeven];
}

/// <summary>Claims the sign-in reward of a day.</summary>
/// <param name="Day">from 0</param>
public sealed record ClaimSignInReward([MaxSize(1_000_000)] int Day) : PlayerAction<Reward>(SignInRewards.Class)
{
    public override Reward Apply(ActionContext context)
    {
        var since = context[Account.Class].CreatedAt;
        var progress = new DailyRewardProgress(context.Account, since, context.Get<SignInRewards>(),
            context.BeijingNow);
        if (progress.NextReward != Day)
            throw new CloudException(CloudError.AlreadyDone, "this day's reward can't be claimed now");
        var reward = progress.GetReward(Day)
            ?? throw new CloudException(CloudError.NotAvailable, "the data contain no reward for this day");
        progress.SetClaimed(Day + 1);
        return context.Grant(reward);
    }
}
