using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// Plays a match along, from its closed ticks alone, and says how it has ended. It works beside the relays, a second of play at a
/// time: on a busy machine the result comes later, and no tick does.
/// </summary>
/// <param name="judges">all referees of a server share them</param>
/// <param name="setup">the match's beginning; made when there is something to play</param>
/// <param name="ended">hears the last frame of play and who has won, once; the frame is gone afterwards</param>
/// <param name="calledOff">hears the frame in which time was up, and somebody wasn't ready</param>
sealed class Referee(Judges judges, Func<MatchSetup> setup, Action<Frame, int> ended, Action<Frame> calledOff, Action<Exception> failed)
{
    const int AtOnce = RelayPackets.TicksPerSecond, LongestRest = 60 * 60 * RelayPackets.TicksPerSecond;

    readonly TickInput input = new();
    Task last = Task.CompletedTask;
    TickLog? reader;
    Frame? frame;
    int given;
    volatile bool isOver;

    readonly RuntimePlayer?[] players = new RuntimePlayer?[Frame.MaxPlayers];

    /// <summary>What players write is judged here, whatever their games have done with it.</summary>
    public required BadWords Words { get; init; }

    /// <summary>How many messages of each player were meant to hurt.</summary>
    public int[] Curses { get; } = new int[Frame.MaxPlayers];

    /// <summary>What the match knew of a player a moment ago.</summary>
    public RuntimePlayer? Of(int slot) => Volatile.Read(ref players[slot]);

    /// <summary>Call it after each tick.</summary>
    public void Hear(TickLog closed)
    {
        if (!isOver && closed.Count - given >= AtOnce) Take(closed);
    }

    /// <summary>All have left: what they have begun is played to its end by bots.</summary>
    public void Finish(TickLog closed)
    {
        if (isOver) return;
        Take(closed);
        Then(PlayOut, judges.AtLeisure);
    }

    /// <summary>The match goes on elsewhere, with another referee.</summary>
    public void Leave() => Then(Stop);

    void Take(TickLog closed)
    {
        byte[] news = closed.Between(given, closed.Count).ToArray();        // the log grows meanwhile
        given = closed.Count;
        Then(() => Play(closed.Rules, news));
    }

    void Then(Action step, TaskScheduler? on = null) => last = last.ContinueWith(_ =>
    {
        try
        {
            if (!isOver) step();
        }
        catch (Exception fault)
        {
            failed(fault);
            Stop();
        }
    }, on ?? judges.AtOnce);

    void Play(GameRules rules, byte[] ticks)
    {
        reader ??= new(rules);
        for (int at = 0; at < ticks.Length && !isOver;)
        {
            at += reader.Read(ticks.AsSpan(at), input);
            Step();
        }
        for (int slot = 0; slot < players.Length && frame != null; slot++) Volatile.Write(ref players[slot], frame.GetPlayerData(slot));
    }

    void PlayOut()
    {
        for (int slot = 0; slot < Frame.MaxPlayers; slot++) input.Slots[slot] = new() { Flags = SlotTick.NotPresent };
        for (int i = 0; i < LongestRest && !isOver; i++) Step();
        Stop();
    }

    void Step()
    {
        frame ??= setup().FirstFrame();
        frame.Step(input, verified: true);
        for (int slot = 0; slot < Curses.Length; slot++)
            if (input.Slots[slot].Command is InputMessageCommand { IsEnabled: true, Content: { } text } && Words.IsInsult(text.ToString())) Curses[slot]++;
        if (frame.Global.Status == GamePlayStatus.ConfirmStartGame && frame.Global.GameTime >= frame.Config.ConfirmTime)
        {
            calledOff(frame);
            Stop();
        }
        if (isOver || frame.Global.Status != GamePlayStatus.Finished) return;
        isOver = true;
        frame.HasRaised(out EventGameEnded end);
        ended(frame, end.VictoriousTeam);
        Stop();
    }

    void Stop()
    {
        isOver = true;
        frame?.Dispose();
        frame = null;
    }
}

/// <summary>The cores that play matches along: not all, so that no tick waits for them.</summary>
sealed class Judges(int cores)
{
    public TaskScheduler AtOnce { get; } = Of(cores);

    /// <summary>What all have left is in no hurry: however many such matches there are, they take few cores from those that are played.</summary>
    public TaskScheduler AtLeisure { get; } = Of(cores / 2);

    static TaskScheduler Of(int cores) => new ConcurrentExclusiveSchedulerPair(TaskScheduler.Default, Math.Max(1, cores)).ConcurrentScheduler;
}
