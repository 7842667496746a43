namespace Velmora.Server.Tests;

public sealed class ClockTests
{
    [Fact]
    public async Task A_clock_that_is_set_keeps_nobody_waiting_and_sends_nobody_away()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        await using var cats = new RoomCats();
        var (mimi, tom) = (await cats.Enter("Mimi", server.Address), await cats.Enter("Tom", server.Address));
        mimi.Connect();
        tom.Connect();
        await cats.Until(() => mimi.Client.IsConnected && tom.Client.IsConnected);
        mimi.Client.JoinOrCreateRoom("box", new(6) { PlayerTtl = 60_000 });
        await cats.Until(() => mimi.Client.InRoom);
        tom.Client.JoinRoom("box");
        await cats.Until(() => cats.Log.Contains("Mimi: Tom comes"));
        cats.Log.Clear();
        foreach (int hours in (int[])[-1, 2, -3])
        {
            clock.Ahead += TimeSpan.FromHours(hours);
            mimi.Client.LocalPlayer.SetProperties(new() { { "n", hours } });
            string heard = "Tom: Mimi n=" + hours;
            await cats.Until(() => cats.Log.Contains(heard));
            await server.Enter();
        }
        Assert.DoesNotContain(cats.Log, line => !line.Contains("n="));
    }
}
