namespace Velmora.Rules.Tests;

public sealed class SuspensionTests
{
    [Fact]
    public void Suspension_gets_longer_until_the_player_behaves_for_six_hours()
    {
        var player = new TestActionContext();
        foreach (var (hours, seconds) in ((double, int)[])[(0, 60), (.1, 180), (1, 300), (6, 420), (6.2, 60)])
        {
            player.Now += TimeSpan.FromHours(hours);
            int suspendedSeconds = player.Apply([Suspension.Class], Suspension.Suspend);
            Assert.Equal(seconds, suspendedSeconds);
            Assert.Equal(seconds, player.Get<Suspension>().SecondsLeft(Beijing.FromUtc(player.Now)));
        }
        // The clock was a year ahead during the suspension. Correcting it ends the suspension.
        Assert.Equal(0, player.Get<Suspension>().SecondsLeft(Beijing.FromUtc(player.Now.AddYears(-1))));
    }

    /// <summary>For a while after a suspension, players only meet others who have spoiled a match.</summary>
    /// <param name="suspensionCount">number of suspensions</param>
    /// <param name="minutes">minutes since the end of the last suspension</param>
    /// <param name="isLowPriority">whether the player is then only matched with others who have spoiled a match</param>
    [Theory]
    [InlineData(0, 0, false)]
    [InlineData(1, 9, true)]
    [InlineData(1, 11, false)]
    [InlineData(2, 59, true)]
    [InlineData(2, 61, false)]
    [InlineData(4, 359, true)]
    [InlineData(4, 361, false)]
    public void Suspended_players_are_matched_with_each_other_for_longer_each_time(int suspensionCount, int minutes,
        bool isLowPriority)
    {
        var player = new TestActionContext();
        int suspendedSeconds = 0;
        for (int i = 0; i < suspensionCount; i++)
            suspendedSeconds = player.Apply([Suspension.Class], Suspension.Suspend);
        Assert.Equal(isLowPriority, player.Get<Suspension>()
            .IsLowPriority(Beijing.FromUtc(player.Now.AddSeconds(suspendedSeconds).AddMinutes(minutes))));
        Assert.False(player.Get<Suspension>().IsLowPriority(Beijing.FromUtc(player.Now.AddYears(-1))));
    }
}
