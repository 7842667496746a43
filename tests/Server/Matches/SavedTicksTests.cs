using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server.Tests.Matches;

/// <summary>The ticks of a match are saved on the disk, so they survive a failure of the match's server.</summary>
public sealed class SavedTicksTests
{
    static readonly byte[] key = [1, 2, 3];
    static readonly MatchRules rules = new();

    [Fact]
    public async Task Saved_ticks_survive_an_incomplete_write_and_are_locked_while_a_server_uses_them()
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        var errors = new List<string>();
        SavedMatches Open() => new(folder.FullName, LogTests.CreateListLogger(errors));

        var firstServer = Open();
        var match = Play(new(rules, key), firstServer.Get("m"), 150);
        Assert.True(await firstServer.Get("m").IsFree());       // this server can use its own file
        await using (var otherServer = Open()) Assert.False(await otherServer.Get("m").IsFree());
        await firstServer.DisposeAsync();
        string file = folder.GetFiles().Single().FullName;
        Assert.Equal(["m"], Open().Find());
        Assert.Equal(150, (await Read()).Log.Count);

        // The match continues, and the server is killed while it writes.
        await using (var secondServer = Open())
        {
            var earlierTicks = (await secondServer.Get("m").Read(rules, key))!;
            Assert.True(match.Verify(earlierTicks.Log.Count, earlierTicks.GetSignature(earlierTicks.Log.Count)));
            Assert.Equal(150, earlierTicks.LastInputTicks[0]);
            Assert.Equal(0, earlierTicks.LastInputTicks[1]);
            Play(earlierTicks, secondServer.Get("m"), 60);
        }
        byte[] fileBytes = File.ReadAllBytes(file);
        Assert.Equal(210, (await Read()).Log.Count);
        File.WriteAllBytes(file, fileBytes[..^1]);
        Assert.Equal(150, (await Read()).Log.Count);
        fileBytes[^1] ^= 1;
        File.WriteAllBytes(file, fileBytes);
        Assert.Equal(150, (await Read()).Log.Count);

        await using (var lastServer = Open())
        {
            await lastServer.Get("m").IsFree();
            lastServer.Get("m").Delete();
        }
        Assert.Empty(folder.GetFiles());
        Assert.Empty(errors);
        folder.Delete(true);

        async Task<SignedTicks> Read()
        {
            await using var server = Open();
            return (await server.Get("m").Read(rules, key))!;
        }
    }

    /// <summary>
    /// Plays a match in which one player presses something in each tick, and the other never connects.
    /// </summary>
    static SignedTicks Play(SignedTicks match, SavedTicks savedTicks, int ticks)
    {
        var relay = new Relay(rules, log: match.Log);
        for (int i = 0; i < ticks; i++)
        {
            relay.ReceiveInput(0, relay.OpenTick, (UInt128)relay.OpenTick);
            relay.CloseTick();
            match.Sign();
            savedTicks.Add(match);
        }
        return match;
    }
}
