using Velmora.Client.Core;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Plays matches to their end with bots in place of all players. All clients would get the same result, so each match
/// runs only once, as fast as possible, and all of its players get the last frame. The processes exchange matches as
/// files.
/// </summary>
/// <param name="folder">a folder that all players share</param>
sealed class MatchFinisher(string folder)
{
    const string BegunExtension = ".begun", UnfinishedExtension = ".new";
    const int PollMilliseconds = 100;

    /// <summary>Called when a match begins. The match doesn't end before the returned task.</summary>
    public Func<Task> MinDuration { get; init; } = static () => Task.CompletedTask;

    readonly SemaphoreSlim cores = new(Environment.ProcessorCount);

    string GetPath(string match) => Path.Combine(folder, match);

    // ---- used by the players' processes

    /// <returns>true for the first player who hands over the match; the main process has to play it then</returns>
    public bool HandOver(string match, Session session)
    {
        try
        {
            using var file = new BinaryWriter(File.Open(GetPath(match) + BegunExtension, FileMode.CreateNew));
            byte[] settings = ((RuntimeConfig)session.Setup.Config).ToByteArray();
            file.Write(settings.Length);
            file.Write(settings);
            file.Write(session.Verified.Save());
            return true;
        }
        catch (IOException) when (File.Exists(GetPath(match) + BegunExtension)) { return false; }
    }

    public async Task<Frame> WaitForEnd(string match, Session session)
    {
        while (!File.Exists(GetPath(match))) await Task.Delay(PollMilliseconds);
        var lastFrame = session.Setup.NewFrame();
        lastFrame.Load(await File.ReadAllBytesAsync(GetPath(match)));
        return lastFrame;
    }

    // ---- used by the main process

    /// <summary>
    /// An exception here ends the whole process. Otherwise, the players of this match would wait forever.
    /// </summary>
    public async void PlayOut(string match)
    {
        var minDuration = MinDuration();
        await cores.WaitAsync();
        try { await Task.Run(() => Run(GetPath(match))); }
        finally { cores.Release(); }
        await minDuration;
        File.Move(GetPath(match) + UnfinishedExtension, GetPath(match));
    }

    static void Run(string file)
    {
        using var reader = new BinaryReader(File.OpenRead(file + BegunExtension));
        byte[] settings = reader.ReadBytes(reader.ReadInt32());
        using var match = new RewindableMatch(GameData.Content.NewMatch(settings));
        var frame = match.Verified;
        frame.Load(reader.ReadBytes((int)(reader.BaseStream.Length - reader.BaseStream.Position)));
        match.DiscardHistory();
        var input = new TickInput();
        foreach (ref var slot in input.Slots.AsSpan()) slot.Flags = SlotTick.NotPresent;
        foreach (string violation in RecordingCheck.Run(match, _ => input)) Console.WriteLine("BROKEN " + violation);
        // Absent players count as idle, but here bots play for all of them.
        foreach (var hero in frame.With<Score>()) frame.Get<Score>(hero).HangUpTime = 0;
        File.WriteAllBytes(file + UnfinishedExtension, frame.Save());
    }
}
