using Velmora.Sim;
using Velmora.Sim.Tests;

namespace Velmora.Server.Tests;

/// <summary>The client and the server each use their own copies of the game's data.</summary>
public sealed class VersionTests
{
    [Theory]
    [InlineData("pethome/pethome.json", "\"price\": ", true)]
    [InlineData("heroes/dianmao/hero.json", "\"Health\": { \"Value\": ", true)]
    [InlineData("heroes/dianmao/hero.json", "\"Coins\": ", false)]                 // clients get prices from the server
    public async Task Client_with_different_rules_is_asked_to_update(string file, string number, bool isAskedToUpdate)
    {
        await using var server = await TestServer.Start();
        using var oldData = new DataCopy(DataFolder.Find());
        oldData.Replace(file, number, number + "1");
        string rules = Sim.Content.Load(oldData.Root).Fingerprint;
        var response = await server.Connect().Request(new VerifyVersion("99.0", "", rules));
        Assert.Equal(isAskedToUpdate, response.code != 0);
    }
}
