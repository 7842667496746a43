using System.Globalization;
using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// What coming back each day brings: seven special gifts first, and then coins, day after day, in rounds of seven. A day
/// that was missed is still the next one. Days are those of Beijing.
/// </summary>
public sealed class SignInDays(Account account, DateTime since, SignInRewards rewards, DateTime today)
{
    public const int Length = 7;

    static readonly DateTime firstEvent = Beijing.Utc(new(2023, 9, 1));
    static readonly TimeSpan eventLasts = TimeSpan.FromDays(15);

    readonly string[] firstWeek = rewards.firstWeekRewards.Split('&');

    public bool IsFirstWeek => account.isfirstWeekRewards;

    /// <summary>Something was claimed today, of either kind.</summary>
    public bool IsClaimedToday => account.signInTime == Beijing.Day(today);

    /// <summary>How many of the seven have been claimed.</summary>
    public int Claimed => IsFirstWeek ? account.firstWeekRewardsSignInDay : account.signInDay;

    /// <summary>The day that can be claimed now, from 0; null: not today. Who is new needn't wait for tomorrow.</summary>
    public int? Next => !IsClaimedToday || IsFirstWeek && Claimed == 0 ? Claimed : null;

    /// <summary>Null: the data say nothing that can be given.</summary>
    public Gift? GiftOf(int day)
    {
        if (!IsFirstWeek) return new(GiftKind.Coins, rewards.Coins[day]);
        if (day >= firstWeek.Length || firstWeek[day].Split(':') is not [var kind, var value]) return null;
        return kind != "金币" ? Gift.Look(value)
            : int.TryParse(value, NumberStyles.None, CultureInfo.InvariantCulture, out int coins) ? new(GiftKind.Coins, coins) : null;
    }

    /// <summary>When the first week's gifts are on, in UTC; null once that is over. They can still be claimed then.</summary>
    public (DateTime From, DateTime To)? Period
    {
        get
        {
            var start = since > firstEvent ? since : firstEvent;
            return Beijing.Utc(today) > start + eventLasts ? null : (start, start + eventLasts);
        }
    }

    internal void Mark(int claimed)
    {
        account.signInTime = Beijing.Day(today);
        if (!IsFirstWeek) account.signInDay = claimed % Length;
        else (account.firstWeekRewardsSignInDay, account.isfirstWeekRewards) = (claimed, claimed < Length);
    }
}

/// <summary>What each day brings. The list belongs to everybody.</summary>
public sealed class SignInRewards : IRow
{
    public static string Class => "SignInData";

    /// <summary>As "英雄:虎妞&amp;金币:300&amp;皮肤:圣女_1".</summary>
    public string firstWeekRewards = "";

    /// <summary>Coins of each day after the first week.</summary>
    public int dayOne, dayTwo, dayThree, dayFourth, dayFive, daySix, daySeven;

    [JsonIgnore] public int[] Coins => [dayOne, dayTwo, dayThree, dayFourth, dayFive, daySix, daySeven];
}

/// <summary>Takes the present of a day.</summary>
/// <param name="Day">from 0</param>
public sealed record ClaimDay([Most(1_000_000)] int Day) : Deed<Gift>(SignInRewards.Class)
{
    public override Gift Do(Books books)
    {
        var days = new SignInDays(books.Account, books[Account.Class].CreatedAt, books.Own<SignInRewards>(), books.Today);
        if (days.Next != Day) throw new CloudException(Refused.Already, "this day's present isn't to be had any more, or not yet");
        var gift = days.GiftOf(Day) ?? throw new CloudException(Refused.NotAvailable, "the data have no present for this day");
        days.Mark(Day + 1);
        return books.Give(gift);
    }
}
