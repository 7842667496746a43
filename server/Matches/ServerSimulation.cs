using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// The server's simulation of a match, which determines the result from the closed ticks. It runs on other threads than
/// the relays, a second of play at a time. On a busy machine this delays the result, but never a tick.
/// </summary>
/// <param name="schedulers">Shared by all simulations of a server.</param>
/// <param name="addresses">The IP addresses of the match's players.</param>
/// <param name="setup">Creates the match when there is something to simulate.</param>
/// <param name="ended">
/// Called once with the last frame and the winning team. The frame is disposed of afterwards.
/// </param>
/// <param name="calledOff">
/// Called with the last frame if somebody wasn't ready in time, so the match doesn't begin.
/// </param>
sealed class ServerSimulation(SimulationSchedulers schedulers, IReadOnlyCollection<string> addresses,
    Func<MatchSetup> setup, Action<Frame, int> ended, Action<Frame> calledOff, Action<Exception> failed)
{
    const int AtOnce = RelayPackets.TicksPerSecond, MaxSecondsWithBots = 60 * 60;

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

    /// <summary>Returns a player's data after the latest simulated second, or null if there are none.</summary>
    public RuntimePlayer? GetPlayer(int slot) => Volatile.Read(ref players[slot]);

    /// <summary>Call it after each tick.</summary>
    public void AddTicks(TickLog closed) => Append(closed, minTicks: AtOnce);

    /// <summary>Lets bots finish a match that all players have left.</summary>
    public void FinishWithBots(TickLog closed)
    {
        Append(closed, minTicks: 1);
        last = PlayOut(last);
    }

    /// <summary>Stops, because the match continues on another server, which simulates it.</summary>
    public void Abandon() => Enqueue(Stop);

    void Append(TickLog closed, int minTicks)
    {
        while (!isOver && closed.Count - simulatedTicks >= minTicks)
        {
            int count = Math.Min(closed.Count, simulatedTicks + AtOnce);
            // A copy, because the log grows while the simulation runs.
            byte[] newTicks = closed.Between(simulatedTicks, count).ToArray();
            simulatedTicks = count;
            Enqueue(() => Play(closed.Rules, newTicks));
        }
    }

    void Enqueue(Action step) => last = RunAfter(last, step);

    async Task RunAfter(Task before, Action step)
    {
        await before.ConfigureAwait(false);
        await Run(step, schedulers.Urgent).ConfigureAwait(false);
    }

    Task Run(Action step, SimulationScheduler on) => on.Run(addresses, () =>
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
    });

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

    async Task PlayOut(Task before)
    {
        await before.ConfigureAwait(false);
        for (int slot = 0; slot < Frame.MaxPlayers; slot++) input.Slots[slot] = new() { Flags = SlotTick.NotPresent };
        for (int second = 0; second < MaxSecondsWithBots && !isOver; second++)
            await Run(PlaySecond, schedulers.Background).ConfigureAwait(false);
        Stop();
    }

    void PlaySecond()
    {
        for (int tick = 0; tick < AtOnce && !isOver; tick++) Step();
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
    public SimulationScheduler Urgent { get; } = new(cores);

    /// <summary>
    /// For matches that all players have left. They aren't urgent, so they use few cores, however many matches there
    /// are.
    /// </summary>
    public SimulationScheduler Background { get; } = new(cores / 2);
}

/// <summary>
/// Runs simulations in short steps. If more steps are waiting than the cores can run, IP addresses take turns, so
/// nobody waits for somebody else's many matches.
/// </summary>
sealed class SimulationScheduler(int cores)
{
    readonly FairQueue<Action> waiting = new();
    int freeCores = Math.Max(1, cores);

    /// <param name="addresses">
    /// The IP addresses of the match's players. The step is queued for the address with the fewest waiting steps.
    /// Otherwise a match would be late if one of its players had started many others.
    /// </param>
    /// <param name="step">Must not throw exceptions.</param>
    public Task Run(IReadOnlyCollection<string> addresses, Action step)
    {
        var end = new TaskCompletionSource();
        lock (waiting)
        {
            waiting.Add(addresses.MinBy(waiting.CountWaiting)!, hasHadMuch: false, () =>
            {
                step();
                end.SetResult();            // adds the match's next step before another match gets its turn
            });
            if (freeCores == 0) return end.Task;
            freeCores--;
        }
        Task.Run(RunAll);
        return end.Task;
    }

    void RunAll()
    {
        while (TakeNext() is { } step) step();
    }

    Action? TakeNext()
    {
        lock (waiting)
        {
            if (waiting.TryNext(out _, out var step)) return step;
            freeCores++;
            return null;
        }
    }
}
