using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// The simulation of a match, from its closed ticks alone, which determines how it ends. It runs beside the relays, a
/// second of play at a time: on a busy machine the result comes later, but no tick does.
/// </summary>
/// <param name="schedulers">Shared by all referees of a server.</param>
/// <param name="setup">Creates the match when there is something to simulate.</param>
/// <param name="ended">
/// Called once with the last frame and the winning team. The frame is disposed of afterwards.
/// </param>
/// <param name="calledOff">Called with the frame in which time was up and somebody wasn't ready.</param>
sealed class ServerSimulation(SimulationSchedulers schedulers, Func<MatchSetup> setup, Action<Frame, int> ended,
    Action<Frame> calledOff, Action<Exception> failed)
{
    const int AtOnce = RelayPackets.TicksPerSecond, MaxRemainingTicks = 60 * 60 * RelayPackets.TicksPerSecond;

    readonly TickInput input = new();
    Task last = Task.CompletedTask;
    TickLog? reader;
    Frame? frame;
    int simulatedTicks;
    volatile bool isOver, isDecided;

    readonly RuntimePlayer?[] players = new RuntimePlayer?[Frame.MaxPlayers];

    /// <summary>Whether nothing is left to simulate.</summary>
    public bool IsOver => isOver;

    /// <summary>Whether a team has won, or the match was called off.</summary>
    public bool IsDecided => isDecided;

    /// <summary>Finds insults in the players' messages, because clients can't be trusted with that.</summary>
    public required ProfanityFilter Words { get; init; }

    /// <summary>The number of insulting messages of each player.</summary>
    public int[] InsultCounts { get; } = new int[Frame.MaxPlayers];

    /// <summary>Returns what the match knew of a player a moment ago.</summary>
    public RuntimePlayer? GetPlayer(int slot) => Volatile.Read(ref players[slot]);

    /// <summary>Call it after each tick.</summary>
    public void AddTicks(TickLog closed)
    {
        if (!isOver && closed.Count - simulatedTicks >= AtOnce) Append(closed);
    }

    /// <summary>Lets bots play a match to its end that all players have left.</summary>
    public void FinishWithBots(TickLog closed)
    {
        if (isOver) return;
        Append(closed);
        Enqueue(PlayOut, schedulers.Background);
    }

    /// <summary>Stops, because the match continues on another server with another referee.</summary>
    public void Abandon() => Enqueue(Stop);

    void Append(TickLog closed)
    {
        // A copy, because the log grows meanwhile.
        byte[] newTicks = closed.Between(simulatedTicks, closed.Count).ToArray();
        simulatedTicks = closed.Count;
        Enqueue(() => Play(closed.Rules, newTicks));
    }

    void Enqueue(Action step, TaskScheduler? on = null) => last = last.ContinueWith(_ =>
    {
        try
        {
            if (!isOver) step();
        }
        catch (Exception exception)
        {
            failed(exception);
            Stop();
        }
    }, on ?? schedulers.Urgent);

    void Play(GameRules rules, byte[] ticks)
    {
        reader ??= new(rules);
        int position = 0;
        while (position < ticks.Length && !isOver)
        {
            position += reader.Read(ticks.AsSpan(position), input);
            Step();
        }
        for (int slot = 0; slot < players.Length && frame != null; slot++)
            Volatile.Write(ref players[slot], frame.GetPlayerData(slot));
    }

    void PlayOut()
    {
        for (int slot = 0; slot < Frame.MaxPlayers; slot++) input.Slots[slot] = new() { Flags = SlotTick.NotPresent };
        for (int i = 0; i < MaxRemainingTicks && !isOver; i++) Step();
        Stop();
    }

    void Step()
    {
        frame ??= setup().FirstFrame();
        frame.Step(input, verified: true);
        for (int slot = 0; slot < InsultCounts.Length; slot++)
            if (input.Slots[slot].Command is InputMessageCommand { IsEnabled: true, Content: { } text }
                && Words.IsInsult(text.ToString()))
                InsultCounts[slot]++;
        if (frame.Global.Status == GamePlayStatus.ConfirmStartGame && frame.Global.GameTime >= frame.Config.ConfirmTime)
        {
            isDecided = true;
            calledOff(frame);
            Stop();
        }
        if (isOver || frame.Global.Status != GamePlayStatus.Finished) return;
        isDecided = true;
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

/// <summary>The threads that simulate matches. They don't use all cores, so that no tick waits for them.</summary>
sealed class SimulationSchedulers(int cores)
{
    public TaskScheduler Urgent { get; } = CreateScheduler(cores);

    /// <summary>
    /// For matches that all players have left. They aren't urgent, so however many there are, they use few cores.
    /// </summary>
    public TaskScheduler Background { get; } = CreateScheduler(cores / 2);

    static TaskScheduler CreateScheduler(int cores) =>
        new ConcurrentExclusiveSchedulerPair(TaskScheduler.Default, Math.Max(1, cores)).ConcurrentScheduler;
}
