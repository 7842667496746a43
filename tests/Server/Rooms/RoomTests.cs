namespace Velmora.Server.Tests;

public sealed class RoomTests
{
    [Fact]
    public async Task Members_hear_the_same_in_the_same_order()
    {
        await using var server = await TestServer.Start();
        await using var cats = new RoomCats();
        var (mimi, tom) = (await cats.Enter("Mimi", server.Address), await cats.Enter("Tom", server.Address));
        mimi.Connect();
        tom.Connect();
        await cats.Until(() => mimi.Client.IsConnected && tom.Client.IsConnected);
        mimi.Client.CreateRoom("box", new(6) { Properties = new() { { "C0", 1 }, { "GAME_START_TIME", 0L } }, PlayerTtl = 60_000 });
        await cats.Until(() => mimi.Client.InRoom);
        tom.Client.JoinRoom("box");
        await cats.Until(() => tom.Client.InRoom && mimi.Room.PlayerCount == 2);
        Assert.Equal(0L, tom.Room.Properties["GAME_START_TIME"]);
        for (int i = 0; i < 50; i++)
        {
            mimi.Room.SetProperties(new() { { "n", i } });
            tom.Client.LocalPlayer.SetProperties(new() { { "n", i } });
            Assert.Equal(i, tom.Client.LocalPlayer.Properties.Int("n"));
            await Task.Delay(1);
            tom.Client.Service();
            Assert.Equal(i, tom.Client.LocalPlayer.Properties.Int("n"));
        }
        string[] Heard(string name) => [.. cats.Log.Where(l => l.StartsWith(name) && l.Contains("n=")).Select(l => l[(name.Length + 2)..])];
        await cats.Until(() => Heard("Mimi").Length == 100 && Heard("Tom").Length == 100);
        Assert.Equal(Heard("Mimi"), Heard("Tom"));
        Assert.Equal(Enumerable.Range(0, 50).Select(i => $"Tom n={i}"), Heard("Mimi").Where(l => l.StartsWith("Tom")));
    }
}
