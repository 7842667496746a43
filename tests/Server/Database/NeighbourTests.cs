/*
 * Moves the clock of a Neighbours by hand to tell a pause of the observer itself from real silence
 * of its neighbour.
 */
namespace Velmora.Server.Tests;

public sealed class NeighbourTests
{
    [Fact]
    public void Who_has_stood_still_himself_takes_nobody_for_lost()
    {
        long now = 100_000;
        var lost = new List<string>();
        var neighbours = new Neighbours("here", static _ => { }, lost.Add, () => now);
        neighbours.Begin();
        neighbours.Hear("there");
        now += 10_000;
        Assert.Null(neighbours.IsThere("there"));
        neighbours.IsSignDue();
        Assert.Empty(lost);
        Assert.True(neighbours.IsThere("there"));
        // Twenty beats 400 ms apart span less time than the jump above, yet here the silence
        // counts.
        for (int beat = 0; beat < 20; beat++, now += 400) neighbours.IsSignDue();
        Assert.Equal(["there"], lost);                  // it is silent all the time
        Assert.False(neighbours.IsThere("there"));
    }
}
