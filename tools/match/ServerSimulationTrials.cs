/*
 * Plays random matches in parallel, one for each seed, and checks that the server alone comes to
 * the clients' result. Run starts Play for the seeds, adds up ticks and turns a failed match into
 * exit code 1. In Play, a relay closes ticks and its log feeds both sides: the server simulation
 * directly, the clients through simulated links. When the group of clients is over, its checksum
 * is compared with the one that the simulation's callback put into a task. Only the schedulers and
 * the two counters are shared between matches.
 */
using Velmora.Server;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Short matches over a bad network: input arrives late, connections fall silent, clients restart, and bots take over
/// heroes and give them back. The server simulates each match from the verified ticks alone. Its last frame must have
/// the same checksum as that of the players.
/// </summary>
sealed class ServerSimulationTrials(Sim.Content content, string folder)
{
    /// <summary>
    /// Upper bounds given to random.Next are exclusive, so a surrender time lies between 20 and 149
    /// seconds.
    /// </summary>
    const int MaxMatchTicks = 45 * 60 * MatchPlan.TickRate, TicksPerFrame = 3, MaxSeconds = 150, MaxClients = 4;

    static readonly MatchModeType[] modes =
        [.. Enum.GetValues<MatchModeType>().Where(static mode => MatchMode.Of(mode).Seats > 1)];

    readonly SimulationSchedulers schedulers = new(Environment.ProcessorCount);

    /// <summary>
    /// Added to by matches on several threads, hence only through Interlocked.
    /// </summary>
    long tickCount;
    int hasFailed;

    public int Run(int matches, int seed)
    {
        var options = new ParallelOptions { MaxDegreeOfParallelism = Environment.ProcessorCount };
        Parallel.For(seed, seed + matches, options, (seed, loop) =>
        {
            if (Play(seed)) return;
            // Keeps further seeds from starting. Matches that are already running still play to
            // their end and can report errors too.
            loop.Stop();
            Interlocked.Exchange(ref hasFailed, 1);
        });
        if (hasFailed == 0)
            Console.WriteLine($"{matches} matches with {tickCount} ticks had the same result for the server "
                + "and all players");
        return hasFailed;
    }

    bool Play(int seed)
    {
        // Every choice of this method comes from this generator, in order. One more draw shifts
        // all that follow, and a known seed then gives another match.
        var random = new Random(seed);
        var mode = modes[random.Next(modes.Length)];
        int seats = 2 * MatchMode.Of(mode).TeamSize;
        // The upper bound is exclusive: 6 seats give 2 to 4 clients, 2 seats exactly 2.
        int clients = random.Next(2, Math.Min(seats, MaxClients) + 1);
        int surrenderTime = random.Next(20, MaxSeconds);
        var plan = MatchPlan.OfClients(content, seed, clients, seats, mode);
        var relay = new Relay(new MatchRules());
        var links = new SimulatedLink[clients];
        // Brings the outcome from the callbacks to this thread. If the match is called off or the
        // simulation fails, the wait below throws instead of returning.
        var result = new TaskCompletionSource<ulong>();
        var simulation = new ServerSimulation(schedulers, [$"{seed}"], () => content.NewMatch(plan.Config),
            (lastFrame, _) => result.SetResult(lastFrame.Checksum()),
            _ => result.SetException(new InvalidOperationException("the match was called off")), result.SetException)
        {
            ProfanityFilter = new("")
        };
        using var group = new ClientGroup(clients, MaxMatchTicks, GamePlayStatus.Finished, TextWriter.Null);
        for (int i = 0; i < clients; i++) Join(i);

        while (!group.IsOver)
        {
            for (int tick = 0; tick < TicksPerFrame; tick++)
            {
                relay.CloseTick();
                simulation.AddTicks(relay.Log);
            }
            if (random.Next(2000) == 0) Join(random.Next(clients));
            if (random.Next(1000) == 0) links[random.Next(clients)].BreakFor(random.NextDouble() * 20);
            // Advances the clients by just the time of the ticks closed above, so that they keep
            // pace with the relay.
            group.Update((double)TicksPerFrame / MatchPlan.TickRate);
        }
        simulation.FinishWithBots(relay.Log);
        string? error = group.Difference;
        // Reached without an error only if the players agree among themselves. Otherwise there is
        // no common checksum to compare, and the wait is skipped.
        if (error == null && !result.Task.Wait(TimeSpan.FromMinutes(5))) error = "the server's simulation didn't end";
        else if (error == null && result.Task.Result != group.FinalChecksum) error = "the server got another result";
        Interlocked.Add(ref tickCount, relay.Log.Count);
        if (error == null) return true;
        string recordingPath = Path.Combine(folder, $"apart-{seed}.match");
        using (var file = File.Create(recordingPath)) relay.Log.Save(file, plan.Config.ToByteArray());
        Console.Error.WriteLine($"match {seed} ({mode}): {error}. Its ticks are saved in {recordingPath}");
        return false;

        // Also serves as a restart: a second call for the same index replaces the link and the
        // player's random choices, but keeps the record and the surrender time.
        void Join(int i)
        {
            links[i] = new(relay, plan.Config.ToByteArray(), random.Next(), random.Next(10, 150) / 1000.0,
                random.Next(0, 80) / 1000.0, random.Next(0, 20) / 100.0);
            group.Join(i, content, links[i], i, new Quitter(new(random.Next(), plan.Records[i]!), surrenderTime));
        }
    }

    /// <summary>A random player who surrenders after some seconds of play, so that matches are short.</summary>
    sealed class Quitter(RandomPlayer player, int surrenderTime) : IPlayer
    {
        /// <summary>
        /// Time of play in the last frame that NextRecord saw. It is 0 after a restart, so the
        /// player doesn't surrender before he has seen a frame.
        /// </summary>
        double time;
        int frames;

        public RuntimePlayer Record => player.Record;
        public UInt128 NextInput() => player.NextInput();

        public INetworkMessage? NextCommand()
        {
            if (time <= surrenderTime) return player.NextCommand();
            frames++;
            // True for the first call after the surrender time and then once in every TickRate
            // calls. The calls between them still pass on the random player's commands.
            if (frames % MatchPlan.TickRate != 1) return player.NextCommand();
            return new SurrenderCommand { IsSurrender = true, IsAgree = true };
        }

        public RuntimePlayer? NextRecord(Frame frame)
        {
            time = frame.Global.GameTime.ToDouble();
            return player.NextRecord(frame);
        }
    }
}
