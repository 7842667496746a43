/*
 * Checks the reward for signing in: a first week of special gifts, then a week of coin amounts
 * that repeats. A claim names a reward from 0 to 6, which counts the rewards received and not the
 * days passed, and one claim is paid per calendar day in Beijing.
 */
namespace Velmora.Rules.Tests;

public sealed class SignInTests
{
    readonly TestActionContext player = new()
    {
        [SignInRewards.Class] = new
        {
            dayOne = 100, dayTwo = 150, dayThree = 200, dayFourth = 250, dayFive = 300, daySix = 400, daySeven = 600,
            firstWeekRewards = "英雄:虎妞&金币:300&皮肤:圣女_1&金币:500&金币:600&金币:800&皮肤:栗子_1"
        },
        [Account.Class] = new { isfirstWeekRewards = true }
    };

    [Fact]
    public void Sign_in_rewards_begin_with_special_gifts_and_continue_with_coins()
    {
        string[] gifts =
        [
            "虎妞", "300", "圣女_1", "500", "600", "800", "栗子_1",
            "100", "150", "200", "250", "300", "400", "600", "100"
        ];
        // Players who have missed days continue with the next reward.
        for (int i = 0; i < gifts.Length; i++, player.Now = player.Now.AddDays(i == 3 ? 9 : 1))
        {
            var reward = player.Apply(new ClaimSignInReward(i % 7));
            Assert.Equal(gifts[i], reward.IsHeroOrSkin ? reward.Key : $"{reward.Count}");
            // On the same day, neither the reward just received nor the next one nor a number
            // outside the week is paid.
            foreach (int day in (int[])[i % 7, (i + 1) % 7, 9])
                if (i > 0 || day != 1)
                    Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimSignInReward(day)));
        }
        // The first week gives 300 + 500 + 600 + 800 = 2200 coins, the second 2000, and the third
        // begins with 100.
        Assert.Equal(4300, player.Coins);
        Assert.True(player.Get<Account>().unlockHero.GetValueOrDefault("虎妞"));
        Assert.True(player.Get<Account>().unlockSkins.GetValueOrDefault("栗子_1"));
    }

    [Theory]
    [InlineData("2027-01-01T15:59:59", false)]
    [InlineData("2027-01-01T16:00:00", true)]          // midnight in Beijing
    public void Sign_in_day_ends_at_midnight_in_Beijing(string time, bool isNewDay)
    {
        // Replaces the account from the initializer and with it isfirstWeekRewards, so reward 6 is
        // the 600 coins of daySeven and not the skin.
        player[Account.Class] = new { signInDay = 6, signInTime = "2027/01/01" };
        player.Now = DateTime.Parse(time);
        if (isNewDay)
        {
            var reward = player.Apply(new ClaimSignInReward(6));
            Assert.Equal(600, reward.Count);
        }
        else Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimSignInReward(6)));
    }

    [Fact]
    public void Sign_in_reward_becomes_coins_if_the_player_owns_the_hero()
    {
        player[Account.Class] = new
        {
            isfirstWeekRewards = true, unlockHero = new Dictionary<string, bool> { ["虎妞"] = true }
        };
        var reward = player.Apply(new ClaimSignInReward(0));
        Assert.Equal((new Reward(RewardKind.Coins, 500), 500), (reward, player.Coins));
    }
}
