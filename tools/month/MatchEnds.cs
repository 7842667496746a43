using Velmora.Client.Core;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// How matches end in which bots have everybody's hands. All machines would come to the same, so each match is played out once,
/// as fast as this one can, and all its players get the last frame. Matches pass from program to program as files.
/// </summary>
/// <param name="folder">the same for all players</param>
sealed class MatchEnds(string folder)
{
    const string Begun = ".begun", Unfinished = ".new";
    const int Glance = 100;

    /// <summary>Is asked when a match begins, and until when it lasts at least.</summary>
    public Func<Task> Lasts { get; init; } = static () => Task.CompletedTask;

    readonly SemaphoreSlim seats = new(Environment.ProcessorCount);

    string Place(string match) => Path.Combine(folder, match);

    // ---- a player's program

    /// <returns>whether he is the first of this match: then somebody has to play it out</returns>
    public bool HandOver(string match, Session session)
    {
        try
        {
            using var file = new BinaryWriter(File.Open(Place(match) + Begun, FileMode.CreateNew));
            byte[] settings = ((RuntimeConfig)session.Setup.Config).ToByteArray();
            file.Write(settings.Length);
            file.Write(settings);
            file.Write(session.Verified.Save());
            return true;
        }
        catch (IOException) when (File.Exists(Place(match) + Begun)) { return false; }
    }

    public async Task<Frame> Of(string match, Session session)
    {
        while (!File.Exists(Place(match))) await Task.Delay(Glance);
        var last = session.Setup.NewFrame();
        last.Load(await File.ReadAllBytesAsync(Place(match)));
        return last;
    }

    // ---- the one who plays them

    /// <summary>A match that can't be played ends the month: its players would wait for ever.</summary>
    public async void PlayOut(string match)
    {
        var lasts = Lasts();
        await seats.WaitAsync();
        try { await Task.Run(() => Run(Place(match))); }
        finally { seats.Release(); }
        await lasts;
        File.Move(Place(match) + Unfinished, Place(match));
    }

    static void Run(string file)
    {
        using var begun = new BinaryReader(File.OpenRead(file + Begun));
        using var kept = new KeptMatch(GameData.Content.NewMatch(begun.ReadBytes(begun.ReadInt32())));
        var frame = kept.Verified;
        frame.Load(begun.ReadBytes((int)(begun.BaseStream.Length - begun.BaseStream.Position)));
        kept.Begin();
        var input = new TickInput();
        foreach (ref var slot in input.Slots.AsSpan()) slot.Flags = SlotTick.NotPresent;
        foreach (string breach in Lookback.Run(kept, _ => input)) Console.WriteLine("BROKEN " + breach);
        // It takes them for people who have gone.
        foreach (var hero in frame.With<Score>()) frame.Get<Score>(hero).HangUpTime = 0;
        File.WriteAllBytes(file + Unfinished, frame.Save());
    }
}
