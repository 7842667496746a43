namespace Velmora.Rules.Tests;

public sealed class SuspensionTests
{
    [Fact]
    public void Each_time_is_longer_until_he_has_been_good_for_six_hours()
    {
        var player = new TestBooks();
        foreach (var (hours, seconds) in ((double, int)[])[(0, 60), (.1, 180), (1, 300), (6, 420), (6.2, 60)])
        {
            player.Now += TimeSpan.FromHours(hours);
            Assert.Equal(seconds, player.Do([Suspension.Class], Suspension.Begin));
            Assert.Equal(seconds, player.Own<Suspension>().Left(Beijing.Time(player.Now)));
        }
        Assert.Equal(0, player.Own<Suspension>().Left(Beijing.Time(player.Now.AddYears(-1))));          // the clock was ahead
    }
}
