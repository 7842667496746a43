using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Simulation;
using Velmora.Tools;

namespace Velmora.Client.Tests.Match;

/// <summary>Whoever looks at a match sees the same, however he has come to it.</summary>
public sealed class SameSightTests
{
    /// <summary>Pictures until whatever somebody saw begin has ended, and for which he then looks.</summary>
    const int Settling = 90, Looking = 60, Pause = 6;

    static RuntimeConfig Settings()
    {
        var config = GameData.Content.NewConfig();
        (config.Seed, config.MatchModeType, config.TeamSize, config.PlayersCount, config.LobbyTime) = (3, MatchModeType.CreateRoom, 3, 6, 1);
        return config;
    }

    /// <summary>Six of the heroes, from this one on, play over it.</summary>
    static Relay NewRelay(int first)
    {
        var relay = new Relay(new MatchRules());
        for (int slot = 0; slot < 6; slot++)
            relay.Record(slot, LocalMatch.Player(GameData.Heroes[(first + slot) % GameData.Heroes.Length], slot / 3, "P" + slot));
        return relay;
    }

    /// <summary>Steered by bots.</summary>
    /// <param name="after">so many seconds more are seen when the first team has given up</param>
    static (RuntimeConfig Config, TickLog Log) Play(int first, int seconds, int after = 0)
    {
        var relay = NewRelay(first);
        for (int tick = 0; tick < seconds * 60; tick++) relay.Close();
        for (int slot = 0; after > 0 && slot < 3; slot++) relay.Command(slot, new SurrenderCommand { IsSurrender = true, IsAgree = true });
        for (int tick = 0; tick < after * 60; tick++) relay.Close();
        return (Settings(), relay.Log);
    }

    /// <summary>A player's seat on a perfect line. Who comes back to it goes through what he has missed at once.</summary>
    sealed class Seat(MatchSetup setup, TickLog log, int slot, int from = 0) : Session(setup, slot)
    {
        readonly TickInput input = new();

        public override Frame Predicted => Verified;
        public override TickLog Recording => log;

        protected override void Advance(double seconds)
        {
            bool isBack = Verified.Tick < from;
            do
            {
                log.Read(log[Verified.Tick], input);
                RunVerified(input);
            }
            while (Verified.Tick < from);
            if (isBack) Events.Forget();
        }
    }

    /// <summary>What has looked different for as long as they looked.</summary>
    sealed class Differences
    {
        Dictionary<string, string>? found;

        public void Add(Dictionary<string, object> one, Dictionary<string, object> other)
        {
            var now = one.Keys.Union(other.Keys).Where(key => !IsSame(one.GetValueOrDefault(key), other.GetValueOrDefault(key)))
                .ToDictionary(static key => key, key => $"{key}: {one.GetValueOrDefault(key) ?? "nothing"}, but {other.GetValueOrDefault(key) ?? "nothing"}");
            found = found == null ? now : now.Where(difference => found.ContainsKey(difference.Key)).ToDictionary();
        }

        public IEnumerable<string> All => found?.Values.Order() ?? Enumerable.Empty<string>();
    }

    static IEnumerable<string> Compare(Onlooker one, Onlooker other)
    {
        one.Run(Settling);
        other.Run(Settling);
        var differences = new Differences();
        for (int i = 0; i < Looking; i += Pause)
        {
            one.Run(Pause);
            other.Run(Pause);
            Assert.Equal(one.Tick, other.Tick);
            differences.Add(one.Look(), other.Look());
        }
        return differences.All;
    }

    static bool IsSame(object? one, object? other) => (one, other) switch
    {
        (float a, float b) => MathF.Abs(a - b) < .05f,
        (Vector2 a, Vector2 b) => Vector2.Distance(a, b) < .05f,
        _ => Equals(one, other),
    };

    [Theory]
    [InlineData(0)]
    [InlineData(6)]
    [InlineData(12)]
    [InlineData(18)]
    public void Who_jumps_in_a_replay_sees_what_he_would_have_seen(int first)
    {
        var (config, log) = Play(first, 240);
        ReplaySession Replay() => new(GameData.Content.NewMatch(config), log);
        using var always = new Onlooker(Replay());
        using var jumping = new Onlooker(Replay());
        var faults = new List<string>();
        for (int second = 20; second < 236; second += 20)
        {
            while (always.Tick < second * 60) always.Run();
            ((ReplaySession)jumping.Session).JumpTo((double)always.Tick / log.Count);
            while (jumping.Tick < always.Tick) jumping.Run();
            always.Run(jumping.Tick - always.Tick);
            foreach (string fault in Compare(always, jumping)) faults.Add($"{second} s: {fault}");
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    }

    /// <summary>Towers have come down on the way, and the palace falls for both.</summary>
    [Theory]
    [InlineData(0)]
    [InlineData(12)]
    public void Who_jumps_past_the_end_sees_how_it_has_ended(int first)
    {
        const int End = 300, After = 20;
        var (config, log) = Play(first, End, After);
        using var always = new Onlooker(new ReplaySession(GameData.Content.NewMatch(config), log));
        using var jumping = new Onlooker(new ReplaySession(GameData.Content.NewMatch(config), log));
        JumpTo(always, End - 10);
        always.Run((End + 2) * 60 - always.Tick);
        JumpTo(jumping, End + 2);
        always.Run(jumping.Tick - always.Tick);
        Assert.Equal(GamePlayStatus.Finished, always.Session.Verified.Global.Status);
        always.Run(10 * 60);
        jumping.Run(10 * 60);
        string[] faults = [.. Compare(always, jumping)];
        Assert.True(faults.Length == 0, string.Join('\n', faults));

        void JumpTo(Onlooker who, int second)
        {
            ((ReplaySession)who.Session).JumpTo(second / (double)(End + After));
            while (who.Tick < second * 60) who.Run();
        }
    }

    [Theory]
    [InlineData(0)]
    [InlineData(6)]
    [InlineData(12)]
    [InlineData(18)]
    public void Who_comes_back_sees_what_he_would_have_seen(int first)
    {
        var (config, log) = Play(first, 240);
        using var always = new Onlooker(new Seat(GameData.Content.NewMatch(config), log, slot: 0));
        var faults = new List<string>();
        for (int second = 60; second < 236; second += 60)
        {
            always.Run(second * 60 - always.Tick);
            using var back = new Onlooker(new Seat(GameData.Content.NewMatch(config), log, slot: 0, from: always.Tick));
            back.Run();
            always.Run(back.Tick - always.Tick);
            foreach (string fault in Compare(always, back)) faults.Add($"{second} s: {fault}");
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    }

    /// <summary>The others steer at random, and what they do is known late: much of what is shown at first never happens.</summary>
    [Theory]
    [InlineData(0)]
    [InlineData(6)]
    [InlineData(12)]
    [InlineData(18)]
    public void Who_plays_over_a_long_line_sees_in_the_end_what_is(int first)
    {
        const int Seconds = 60;
        var config = Settings();
        var relay = NewRelay(first);
        var looks = new Dictionary<int, Dictionary<string, object>>();
        var others = Enumerable.Range(1, 5).Select(static slot => new RandomPlayer(slot, new())).ToArray();
        using (var far = new Onlooker(new RelaySession(new UnsteadyLink(relay, config.ToByteArray(), seed: 1, delay: .1, jitter: .05, loss: .05),
            _ => GameData.Content.NewMatch(config), 0)))
            while (relay.Log.Count < Seconds * 60)
            {
                for (int slot = 1; slot < 6; slot++) relay.Input(slot, relay.Open, others[slot - 1].NextInput());
                relay.Close();
                far.Run();
                if (far.Tick / 60 % 10 == 9 && far.Tick % Pause == 0) looks[far.Tick] = far.Look();
            }
        using var near = new Onlooker(new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 0));
        var faults = new List<string>();
        foreach (var second in looks.GroupBy(static look => look.Key / 60).OrderBy(static second => second.Key))
        {
            var differences = new Differences();
            foreach (var (tick, look) in second.OrderBy(static look => look.Key))
            {
                if (tick > relay.Log.Count) break;
                near.Run(tick - near.Tick);
                differences.Add(near.Look(), look);
            }
            foreach (string fault in differences.All) faults.Add($"{second.Key} s: {fault}");
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    }
}
