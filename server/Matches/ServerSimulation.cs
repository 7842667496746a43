using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// The server's simulation of a match, which determines the result from the closed ticks. It runs on other threads than
/// the relays, a second of play at a time. On a busy machine this delays the result, but never a tick.
/// </summary>
/// <param name="schedulers">Shared by all simulations of a server.</param>
/// <param name="addresses">The IP addresses of the match's players.</param>
/// <param name="createSetup">Creates the match when there is something to simulate.</param>
/// <param name="onEnded">
/// Called once with the last frame and the winning team. The frame is disposed of afterwards.
/// </param>
/// <param name="onCalledOff">
/// Called with the last frame if a player wasn't ready in time, so the match doesn't begin.
/// </param>
sealed class ServerSimulation(SimulationSchedulers schedulers, IReadOnlyCollection<string> addresses,
    Func<MatchSetup> createSetup, Action<Frame, int> onEnded, Action<Frame> onCalledOff, Action<Exception> onFailed)
{
    const int TicksPerStep = RelayPackets.TicksPerSecond, MaxSecondsWithBots = 60 * 60;

    readonly TickInput input = new();
    Task lastTask = Task.CompletedTask;
    TickLog? decoder;                       // only decodes ticks, and contains none
    Frame? frame;
    int simulatedTicks;
    volatile bool isOver, isDecided;

    readonly RuntimePlayer?[] players = new RuntimePlayer?[Frame.MaxPlayers];

    /// <summary>Whether nothing is left to simulate.</summary>
    public bool IsOver => isOver;

    /// <summary>Whether a team has won, or the match was called off.</summary>
    public bool IsDecided => isDecided;

    /// <summary>Finds insults in the players' messages, because clients can't be trusted with that.</summary>
    public required ProfanityFilter ProfanityFilter { get; init; }

    /// <summary>The number of insulting messages of each player.</summary>
    public int[] InsultCounts { get; } = new int[Frame.MaxPlayers];

    /// <summary>Returns a player's data after the latest simulated second, or null if there are none.</summary>
    public RuntimePlayer? GetPlayer(int slot) => Volatile.Read(ref players[slot]);

    /// <summary>Call it after each tick.</summary>
    public void AddTicks(TickLog closedTicks) => Append(closedTicks, minTicks: TicksPerStep);

    /// <summary>Lets bots finish a match that all players have left.</summary>
    public void FinishWithBots(TickLog closedTicks)
    {
        Append(closedTicks, minTicks: 1);
        lastTask = SimulateWithBots(lastTask);
    }

    /// <summary>Stops, because the match continues on another server, which simulates it.</summary>
    public void Abandon() => Enqueue(Stop);

    void Append(TickLog closedTicks, int minTicks)
    {
        while (!isOver && closedTicks.Count - simulatedTicks >= minTicks)
        {
            int count = Math.Min(closedTicks.Count, simulatedTicks + TicksPerStep);
            // A copy, because the log grows while the simulation runs.
            byte[] newTicks = closedTicks.Between(simulatedTicks, count).ToArray();
            simulatedTicks = count;
            Enqueue(() => Play(closedTicks.Rules, newTicks));
        }
    }

    void Enqueue(Action step) => lastTask = RunAfter(lastTask, step);

    async Task RunAfter(Task previousTask, Action step)
    {
        await previousTask.ConfigureAwait(false);
        await Run(step, schedulers.Urgent).ConfigureAwait(false);
    }

    Task Run(Action step, SimulationScheduler scheduler) => scheduler.Run(addresses, () =>
    {
        try
        {
            if (!isOver) step();
        }
        catch (Exception exception)
        {
            onFailed(exception);
            Stop();
        }
    });

    void Play(GameRules rules, byte[] ticks)
    {
        decoder ??= new(rules);
        int position = 0;
        while (position < ticks.Length && !isOver)
        {
            position += decoder.Read(ticks.AsSpan(position), input);
            Step();
        }
        if (frame == null) return;
        for (int slot = 0; slot < players.Length; slot++)
            Volatile.Write(ref players[slot], frame.GetPlayerData(slot));
    }

    async Task SimulateWithBots(Task previousTask)
    {
        await previousTask.ConfigureAwait(false);
        for (int slot = 0; slot < Frame.MaxPlayers; slot++) input.Slots[slot] = new() { Flags = SlotTick.NotPresent };
        for (int second = 0; second < MaxSecondsWithBots && !isOver; second++)
            await Run(PlaySecond, schedulers.Background).ConfigureAwait(false);
        Stop();
    }

    void PlaySecond()
    {
        for (int tick = 0; tick < TicksPerStep && !isOver; tick++) Step();
    }

    void Step()
    {
        frame ??= createSetup().FirstFrame();
        frame.Step(input, verified: true);
        for (int slot = 0; slot < InsultCounts.Length; slot++)
            if (input.Slots[slot].Command is InputMessageCommand { IsEnabled: true, Content: { } text }
                && ProfanityFilter.IsInsult(text.ToString()))
                InsultCounts[slot]++;
        if (frame.Global.Status == GamePlayStatus.ConfirmStartGame && frame.Global.GameTime >= frame.Config.ConfirmTime)
        {
            isDecided = true;
            onCalledOff(frame);
            Stop();
        }
        if (isOver || frame.Global.Status != GamePlayStatus.Finished) return;
        isDecided = true;
        isOver = true;
        // The tick that finishes the match always raises this event.
        frame.HasRaised(out EventGameEnded end);
        onEnded(frame, end.VictoriousTeam);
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
/// Runs simulations in short steps. If more steps are waiting than the cores can run, IP addresses take turns, so no
/// player waits for the many matches of another one.
/// </summary>
sealed class SimulationScheduler(int cores)
{
    readonly FairQueue<Action> queue = new();
    int freeCores = Math.Max(1, cores);

    /// <param name="addresses">
    /// The IP addresses of the match's players. The step is queued for the address with the fewest waiting steps.
    /// Otherwise a match would be late if one of its players had started many others.
    /// </param>
    /// <param name="step">Must not throw exceptions.</param>
    public Task Run(IReadOnlyCollection<string> addresses, Action step)
    {
        var completion = new TaskCompletionSource();
        lock (queue)
        {
            queue.Add(addresses.MinBy(queue.CountWaiting)!, isAccountOverQuota: false, () =>
            {
                step();
                // This continues the waiting method at once, on this thread. So the match's next step is in the queue
                // before another match gets its turn.
                completion.SetResult();
            });
            if (freeCores == 0) return completion.Task;
            freeCores--;
        }
        Task.Run(RunAll);
        return completion.Task;
    }

    void RunAll()
    {
        while (TakeNext() is { } step) step();
    }

    Action? TakeNext()
    {
        lock (queue)
        {
            if (queue.TryNext(out _, out var step)) return step;
            freeCores++;
            return null;
        }
    }
}
