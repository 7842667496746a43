using Velmora.Sim;
using Velmora.Sim.Tests;

namespace Velmora.Server.Tests;

/// <summary>Game and server each reckon with tables of their own.</summary>
public sealed class VersionTests
{
    [Theory]
    [InlineData("pethome/pethome.json", "\"price\": ", true)]
    [InlineData("heroes/dianmao/hero.json", "\"Health\": { \"Value\": ", true)]
    [InlineData("heroes/dianmao/hero.json", "\"Coins\": ", false)]                  // the server tells it
    public async Task Whose_game_reckons_otherwise_is_asked_to_update(string file, string number, bool isAsked)
    {
        await using var server = await TestServer.Start();
        using var older = new DataCopy(DataFolder.Find());
        older.Replace(file, number, number + "1");
        var answer = await server.Connect().Ask(new VerifyVersion("99.0", "", Sim.Content.Load(older.Root).Fingerprint));
        Assert.Equal(isAsked, answer.code != 0);
    }
}
