using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>
/// How matches end in which bots have everybody's hands. All machines would come to the same, so only the first of a match
/// plays it out, as fast as he can; the others get its last frame from him.
/// </summary>
/// <param name="folder">the same for all players</param>
sealed class MatchEnds(string folder)
{
    const int Breath = 3600, Glance = 20;

    public async Task<Frame> Of(string match, Session session)
    {
        string file = Path.Combine(folder, match);
        var frame = session.Setup.NewFrame();
        if (IsFirst(file))
        {
            frame.CopyFrom(session.Verified);
            await PlayOut(frame);
            File.WriteAllBytes(file + ".new", frame.Save());
            File.Move(file + ".new", file);
        }
        else
        {
            while (!File.Exists(file)) await Task.Delay(Glance);
            frame.Load(await File.ReadAllBytesAsync(file));
        }
        return frame;
    }

    static bool IsFirst(string file)
    {
        try
        {
            File.Open(file + ".first", FileMode.CreateNew).Dispose();
            return true;
        }
        catch (IOException) when (File.Exists(file + ".first")) { return false; }
    }

    static async Task PlayOut(Frame frame)
    {
        var input = new TickInput();
        foreach (ref var slot in input.Slots.AsSpan()) slot.Flags = SlotTick.NotPresent;
        while (frame.Global.Status != GamePlayStatus.Finished)
        {
            frame.Step(input, verified: true);
            if (frame.Tick % Breath == 0) await Task.Delay(1);
        }
        // It takes them for people who have gone.
        foreach (var hero in frame.With<Score>()) frame.Get<Score>(hero).HangUpTime = 0;
    }
}
