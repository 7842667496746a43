/*
 * Plays a networked match of two random clients, saves it to a temporary file, loads it again and
 * compares the output of the replay with that of the live match. Two more tests compare checksums
 * of bot matches run on unchanged and edited data files, and hand damaged bytes to the loader,
 * which has to throw InvalidDataException. The temporary file is deleted in Dispose.
 */
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests.Match;

[Trait("Long", "")]
public sealed class RecordingTests : IDisposable
{
    readonly Content content = GameContent.Content;
    readonly string file = Path.GetTempFileName();

    public void Dispose() => File.Delete(file);

    [Fact]
    public void Recording_replays_a_match_of_two_clients_exactly()
    {
        var plan = MatchPlan.OfClients(content, seed: 7, clients: 2, seats: 6, MatchModeType.CreateRoom);
        IPlayer[] players = [new RandomPlayer(1, plan.Records[0]!), new RandomPlayer(2, plan.Records[1]!)];
        var liveOutput = new StringWriter();
        var match = new ClientMatch(content, plan, players, seed: 7, new(Delay: 60, Jitter: 30, Loss: 5));
        Assert.Equal(0, match.Run(ticks: 4000, liveOutput, file));

        using var saved = File.OpenRead(file);
        var ticks = TickLog.Load(saved, new MatchRules(), out var settings);
        var replayOutput = new StringWriter();
        using var replay = BotMatch.Of(ticks, content.NewMatch(settings), replayOutput);
        Assert.Equal(0, replay.Run(ticks: int.MaxValue));
        Assert.Equal(RemoveSpeed(liveOutput), RemoveSpeed(replayOutput));
        Assert.Contains("buys", liveOutput.ToString());
        Assert.Contains("ticks=4000", liveOutput.ToString());
    }

    /// <summary>
    /// Keeps what stands before the first " tick_us", so the timing and whatever follows it take no
    /// part in the comparison.
    /// </summary>
    static string RemoveSpeed(StringWriter output) => output.ToString().Split(" tick_us")[0];

    [Fact]
    public void Match_uses_the_data_files_that_were_stored_with_it()
    {
        var files = content.GetSharedFiles();
        Assert.Equal(GetChecksum(content), GetChecksum(Content.Load(files)));
        // Change a soldier's health.
        files["map/units.json"] = files["map/units.json"].Replace("\"Value\": 1200 ", "\"Value\": 1100 ");
        // Replace leaves the text as it is if it finds no match. This check would then fail, so
        // the searched text has to agree with the data file down to its spaces.
        Assert.NotEqual(GetChecksum(content), GetChecksum(Content.Load(files)));

        static ulong GetChecksum(Content content)
        {
            // Plan arguments and tick count are the same for each call, so a different checksum
            // can come only from the content.
            var plan = MatchPlan.OfBots(content, 3, 6, MatchModeType.CreateRoom, 0, null);
            using var match = new LocalSession(plan.CreateSetup(content));
            for (int tick = 0; tick < 1800; tick++) match.RunTick();
            return match.Verified.Checksum();
        }
    }

    [Fact]
    public void Damaged_recording_is_rejected()
    {
        var log = new TickLog(new MatchRules());
        for (int i = 0; i < 100; i++) log.Add(new TickInput());
        var stream = new MemoryStream();
        log.Save(stream, content.NewConfig().ToByteArray());
        Assert.Equal(100, Load(stream.ToArray()).Count);

        byte[] changed = stream.ToArray();
        // One flipped bit leaves the length intact, so the loader has to notice the changed
        // content itself. The other cases cut off the last byte, keep 20 bytes, or hold no
        // recording.
        changed[^10] ^= 1;
        foreach (byte[] damaged in (byte[][])[changed, stream.ToArray()[..^1], stream.ToArray()[..20], [], [1, 2, 3]])
            Assert.Throws<InvalidDataException>(() => Load(damaged));
    }

    static TickLog Load(byte[] saved) => TickLog.Load(new MemoryStream(saved), new MatchRules(), out _);
}
