using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Client.Tests.Match;

/// <summary>
/// A match must look the same to all viewers, whether they watch from the start, return later, or jump in a replay.
/// </summary>
[Trait("Long", "")]
public sealed class ViewConsistencyTests
{
    /// <summary>
    /// Rendered frames until effects have ended that only one viewer has seen begin; frames for which the screens are
    /// compared; frames between two comparisons.
    /// </summary>
    const int Settling = 90, Looking = 60, Pause = 6;

    /// <summary>
    /// Returns the matches to test. Four matches in a row show all heroes. VELMORA_MATCHES selects other matches, such
    /// as 4-39, with other teams.
    /// </summary>
    public static TheoryData<int> Matches(int step)
    {
        string matches = Environment.GetEnvironmentVariable("VELMORA_MATCHES") ?? "0-3";
        int[] range = [.. matches.Split('-').Select(int.Parse)];
        return [.. Enumerable.Range(range[0], range[1] - range[0] + 1).Where(match => match % step == 0)];
    }

    static RuntimeConfig Settings(int match)
    {
        var config = GameData.Content.NewConfig();
        config.Seed = 3 + match;
        config.MatchModeType = MatchModeType.CreateRoom;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        config.LobbyTime = 1;
        return config;
    }

    /// <summary>Returns a relay with six of the heroes. The number of the match selects them.</summary>
    static Relay NewRelay(int match)
    {
        HeroInfo[] heroes = [.. GameData.Heroes];
        if (match >= 4) new Random(match / 4).Shuffle(heroes);
        var relay = new Relay(new MatchRules());
        for (int slot = 0; slot < 6; slot++)
        {
            var hero = heroes[(match % 4 * 6 + slot) % heroes.Length];
            relay.Record(slot, LocalMatch.CreatePlayer(hero, slot / 3, "P" + slot) with { UserId = "P" + slot });
        }
        return relay;
    }

    /// <summary>Plays a match. Bots control three of the heroes, random input the others.</summary>
    /// <param name="after">seconds to go on after the first team has surrendered</param>
    static (RuntimeConfig Config, TickLog Log) Play(int match, int seconds, int after = 0)
    {
        var relay = NewRelay(match);
        (int Slot, RandomPlayer Player)[] people =
            [.. ((int[])[1, 2, 4]).Select(slot => (slot, new RandomPlayer(match * 6 + slot, new())))];
        for (int tick = 0; tick < seconds * 60; tick++)
        {
            foreach (var (slot, player) in people) Press(relay, slot, player);
            relay.Close();
        }
        for (int slot = 0; after > 0 && slot < 3; slot++)
            relay.Command(slot, new SurrenderCommand { IsSurrender = true, IsAgree = true });
        for (int tick = 0; tick < after * 60; tick++) relay.Close();
        return (Settings(match), relay.Log);
    }

    static void Press(Relay relay, int slot, RandomPlayer player)
    {
        relay.Input(slot, relay.Open, player.NextInput());
        if (player.NextCommand() is { } command) relay.Command(slot, command);
    }

    /// <summary>
    /// A player's session with a perfect connection. If the player returns late, the session runs through all missed
    /// ticks at once.
    /// </summary>
    sealed class Seat(MatchSetup setup, TickLog log, int slot, int from = 0) : Session(setup, slot)
    {
        const int AtOnce = 250;
        readonly TickInput input = new();

        public override Frame Predicted => Verified;
        public override TickLog Recording => log;

        protected override void Advance(double seconds)
        {
            IsFastForwarding = Verified.Tick < from;
            for (int ticks = Math.Clamp(from - Verified.Tick, 1, AtOnce); ticks > 0; ticks--)
            {
                log.Read(log[Verified.Tick], input);
                RunVerified(input);
            }
        }

        /// <summary>
        /// Runs the match again from its first tick, as a client does when its state turns out to be wrong.
        /// </summary>
        public void StartAgain()
        {
            from = Verified.Tick;
            using var first = Setup.FirstFrame();
            Verified.CopyFrom(first);
            input.Clear();
        }
    }

    /// <summary>The differences between two viewers' screens that exist in all comparisons.</summary>
    sealed class Differences
    {
        Dictionary<string, string>? found;

        public void Add(Dictionary<string, object> one, Dictionary<string, object> other)
        {
            var now = one.Keys.Union(other.Keys)
                .Where(key => !IsSame(one.GetValueOrDefault(key), other.GetValueOrDefault(key)))
                .ToDictionary(static key => key, Describe);
            found = found == null ? now
                : now.Where(difference => found.ContainsKey(difference.Key)).ToDictionary();

            string Describe(string key) => $"{key}: {one.GetValueOrDefault(key, "nothing")}, "
                + $"but {other.GetValueOrDefault(key, "nothing")}";
        }

        public IEnumerable<string> All
        {
            get
            {
                if (found == null) return [];
                return found.Values.Where(static difference =>
                    !(difference.StartsWith(MatchViewer.KillFeed) && difference.EndsWith("but nothing"))).Order();
            }
        }
    }

    static IEnumerable<string> Compare(MatchViewer one, params MatchViewer[] others)
    {
        MatchViewer[] all = [one, .. others];
        foreach (var viewer in all)
        {
            viewer.Do(static scene =>
            {
                Panel.GetOrCreate<StatisticsView>(scene).Open();
                if (!MatchSimulation.IsWatching) Panel.GetOrCreate<Client.Match.Shop>(scene).Open();
            });
            viewer.TakeSounds();
            viewer.Run(Settling);
        }
        string[] sounds = one.TakeSounds();
        foreach (var other in others)
            foreach (string sound in other.TakeSounds().Except(sounds))
                if (sound.StartsWith("match/") || sound.StartsWith("hits/")) yield return "hears " + sound;
        var differences = others.ToDictionary(static other => other, static _ => new Differences());
        for (int i = 0; i < Looking; i += Pause)
        {
            one.Run(Pause);
            var look = one.ReadScreen();
            foreach (var (other, difference) in differences)
            {
                other.Run(Pause);
                Assert.Equal(one.Tick, other.Tick);
                difference.Add(look, other.ReadScreen());
            }
        }
        foreach (var viewer in all)
            viewer.Do(static scene =>
            {
                Panel.GetOrCreate<StatisticsView>(scene).Close();
                if (!MatchSimulation.IsWatching) Panel.GetOrCreate<Client.Match.Shop>(scene).Close();
            });
        foreach (string error in differences.Values.SelectMany(static difference => difference.All))
            yield return error;
    }

    /// <summary>
    /// Returns whether a sound is an error if it is heard during a jump. Music may continue, and so may attacks that
    /// have begun before.
    /// </summary>
    static bool IsNews(string sound) => !sound.StartsWith("music/") && !sound.EndsWith("/attack");

    static bool IsSame(object? one, object? other) => (one, other) switch
    {
        (float a, float b) => MathF.Abs(a - b) < .05f,
        (Vector2 a, Vector2 b) => Vector2.Distance(a, b) < .05f,
        _ => Equals(one, other),
    };

    [Theory]
    [MemberData(nameof(Matches), 1)]
    public void Replay_looks_the_same_after_a_jump(int match)
    {
        var (config, log) = Play(match, 240);
        ReplaySession Replay() => new(GameData.Content.NewMatch(config), log);
        using var always = new MatchViewer(Replay());
        using var jumping = new MatchViewer(Replay());
        var errors = new List<string>();
        for (int second = 20; second < 236; second += 20)
        {
            while (always.Tick < second * 60) always.Run();
            jumping.TakeSounds();
            bool isSmoky = jumping.ReadScreen().ContainsKey("loose fx/death_puff");
            // The viewer first jumps too far back, then to the right place.
            foreach (int away in (int[])[-1000, 0])
            {
                jumping.TakeSounds();
                ((ReplaySession)jumping.Session).JumpTo((double)(always.Tick + away) / log.Count);
                do jumping.Run();
                while (jumping.Tick < always.Tick + away);
            }
            foreach (string sound in jumping.TakeSounds().Where(IsNews))
                errors.Add($"{second} s: hears {sound}");
            if (!isSmoky && jumping.ReadScreen().ContainsKey("loose fx/death_puff"))
                errors.Add($"{second} s: sees the smoke of dead minions");
            always.Run(jumping.Tick - always.Tick);
            foreach (var viewer in (MatchViewer[])[always, jumping])
                viewer.Do(static _ => Setting.Instance!.OnChangePlayer());
            foreach (string error in Compare(always, jumping)) errors.Add($"{second} s: {error}");
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    }

    /// <summary>
    /// In the skipped part, towers have fallen. Both viewers see the palace fall. In one match, they follow a hero of
    /// the winning team.
    /// </summary>
    [Theory]
    [MemberData(nameof(Matches), 2)]
    public void Replay_looks_the_same_after_a_jump_past_the_end(int match)
    {
        const int Begun = 10, End = 300, After = 20;
        bool hasWon = match % 4 == 0;
        var (config, log) = Play(match, End, After);
        using var always = new MatchViewer(new ReplaySession(GameData.Content.NewMatch(config), log));
        using var jumping = new MatchViewer(new ReplaySession(GameData.Content.NewMatch(config), log));
        foreach (var viewer in (MatchViewer[])[always, jumping])
        {
            JumpTo(viewer, Begun);
            for (int i = 0; hasWon && i < 3; i++) viewer.Do(static _ => Setting.Instance!.OnChangePlayer());
        }
        JumpTo(always, End - 10);
        always.Run((End + 2) * 60 - always.Tick);
        JumpTo(jumping, End + 2);
        always.Run(jumping.Tick - always.Tick);
        Assert.Equal(GamePlayStatus.Finished, always.Session.Verified.Global.Status);
        always.Run(10 * 60);
        jumping.Run(10 * 60);
        string[] errors = [.. Compare(always, jumping)];
        Assert.True(errors.Length == 0, string.Join('\n', errors));
        jumping.Do(scene =>
            Assert.True(scene.Root.FindOrNull(hasWon ? "WinLogo" : "DefeatLogo") is { IsShown: true }));

        void JumpTo(MatchViewer viewer, int second)
        {
            ((ReplaySession)viewer.Session).JumpTo(second / (double)(End + After));
            while (viewer.Tick < second * 60) viewer.Run();
        }
    }

    /// <summary>In practice, players can exchange their hero at any time, whatever it is doing.</summary>
    [Fact]
    public void Replay_shows_nothing_of_a_hero_that_was_exchanged()
    {
        const int Second = 60, Begun = 20 * Second;
        var config = GameData.Content.NewConfig();
        config.Seed = 3;
        config.MatchModeType = MatchModeType.Practice;
        config.TeamSize = 1;
        config.PlayersCount = 1;
        config.LobbyTime = 1;
        config.Playground = true;
        config.GameNetMode = GameNetMode.Local;
        config.AiPlayerCount = 1;
        config.IsFillAi = true;
        var relay = new Relay(new MatchRules());
        var player = new RandomPlayer(1, new());
        var exchanges = new List<int>();
        for (int tick = 0; tick < 80 * Second; tick++)
        {
            Press(relay, 0, player);
            if (tick < Begun && tick % Second == 0)
                relay.Command(0, new PracticeSettingCommand { IsLevelUp = true, IsCooling = true });
            if (tick == 0 || tick > Begun && tick % 400 == 0)
            {
                relay.Record(0, LocalMatch.CreatePlayer(GameData.Heroes[tick / 400 % GameData.Heroes.Length], 0, "P0"));
                if (tick > 0) exchanges.Add(tick);
            }
            relay.Close();
        }
        using var always = new MatchViewer(new ReplaySession(GameData.Content.NewMatch(config), relay.Log));
        using var jumping = new MatchViewer(new ReplaySession(GameData.Content.NewMatch(config), relay.Log));
        var errors = new List<string>();
        foreach (int tick in exchanges)
        {
            while (always.Tick < tick + 10) always.Run();
            ((ReplaySession)jumping.Session).JumpTo((double)always.Tick / relay.Log.Count);
            while (jumping.Tick < always.Tick) jumping.Run();
            always.Run(jumping.Tick - always.Tick);
            foreach (string error in Compare(always, jumping)
                .Where(static error => !error.Contains(" minion_")))
                errors.Add($"{tick / Second} s: {error}");
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    }

    /// <summary>The players choose their heroes one after the other, and lock each two seconds later.</summary>
    [Fact]
    public void Hero_selection_looks_the_same_to_players_who_join_late()
    {
        var config = Settings(0);
        config.LobbyTime = 30;
        RuntimePlayer[] players = [.. Enumerable.Range(0, 6)
            .Select(static slot => LocalMatch.CreatePlayer(GameData.Heroes[slot], slot / 3, "P" + slot))];
        var undecided = players.Select(static player =>
            player with { HeroIndex = -1, HeroPrototype = default, Lock = false });
        var relay = new Relay(new MatchRules()) { PlayerRecords = [.. undecided] };
        for (int second = 0; second < 38; second++)
        {
            int choosing = second - 3;
            int slot = choosing / 4;
            if (choosing is >= 0 and < 24 && choosing % 2 == 0)
                relay.Record(slot, players[slot] with { Lock = choosing % 4 == 2 });
            for (int tick = 0; tick < 60; tick++) relay.Close();
        }
        using var always = new MatchViewer(new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 1));
        var errors = new List<string>();
        foreach (int second in (int[])[1, 8, 14, 26, 31])
        {
            always.Run(second * 60 - always.Tick);
            var seat = new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 1, from: always.Tick);
            using var late = new MatchViewer(seat);
            late.Run();
            while (late.Tick < always.Tick) late.Run();
            always.Run(late.Tick - always.Tick);
            foreach (string error in Compare(always, late)) errors.Add($"{second} s: {error}");
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    }

    /// <summary>
    /// One player has left and returns. Another never left, but their client has to run the match again from its first
    /// tick.
    /// </summary>
    [Theory]
    [MemberData(nameof(Matches), 1)]
    public void Match_looks_the_same_to_players_who_return(int match)
    {
        var (config, log) = Play(match, 240);
        Seat NewSeat(int from = 0) => new(GameData.Content.NewMatch(config), log, slot: 0, from);
        using var always = new MatchViewer(NewSeat());
        using var again = new MatchViewer(NewSeat());
        var errors = new List<string>();
        for (int second = 60; second < 236; second += 60)
        {
            foreach (var viewer in (MatchViewer[])[always, again]) viewer.Run(second * 60 - viewer.Tick);
            again.Do(static scene => Panel.GetOrCreate<StatisticsView>(scene).Open());
            ((Seat)again.Session).StartAgain();
            using var back = new MatchViewer(NewSeat(from: always.Tick));
            foreach (var (name, viewer) in new[] { ("back", back), ("again", again) })
            {
                string[] known = [.. viewer.Read()];
                viewer.TakeSounds();
                while (viewer.Tick < always.Tick) viewer.Run();
                foreach (string sound in viewer.TakeSounds().Where(IsNews))
                    errors.Add($"{second} s, {name}: plays {sound}");
                foreach (string message in viewer.Read().Except(known))
                    errors.Add($"{second} s, {name}: shows {message}");
            }
            again.Do(static scene => Panel.GetOrCreate<StatisticsView>(scene).Close());
            foreach (string error in Compare(always, back, again))
                errors.Add($"{second} s: {error}");
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    }

    /// <summary>
    /// Two viewers watch the same replay. The first viewer always follows the same hero. The second viewer follows
    /// other heroes, and switches to this hero again and again.
    /// </summary>
    [Theory]
    [MemberData(nameof(Matches), 1)]
    public void Replay_looks_and_sounds_the_same_after_switching_to_a_hero(int match)
    {
        // Ticks between two checks; from a switch until the comparison begins, and until it ends; ticks within which no
        // sound starts twice.
        const int Step = 30, Glance = 12, Gazing = 30, Echo = 3;
        var (config, log) = Play(match, 240);
        int own = match % 2 == 0 ? 3 : 0;               // both heroes belong to bots, which look for fights
        ReplaySession Replay() => new(GameData.Content.NewMatch(config), log);
        using var always = new MatchViewer(Replay(), "P" + own);
        using var turning = new MatchViewer(Replay());
        var errors = new List<string>();
        while (always.Tick < 236 * 60)
        {
            always.Run(Step - Echo);
            always.TakeSounds();
            always.Run(Echo);
            turning.Run(Step);
            string[] justNow = [.. always.TakeSounds()];
            if (!IsAffected() && always.Tick % (20 * 60) >= Step) continue;
            int second = always.Tick / 60;
            turning.TakeSounds();
            bool isThere = false;
            while (!isThere)
                turning.Do(_ =>
                {
                    Setting.Instance!.OnChangePlayer();
                    var followed = GameManager.GetLocalPlayer();
                    isThere = MatchSimulation.Verified!.Get<PlayerData>(followed).Player.Slot == own;
                });
            always.Run(Glance);
            turning.Run(Glance);
            var differences = new Differences();
            for (int i = Glance; i < Gazing; i += Pause)
            {
                always.Run(Pause);
                turning.Run(Pause);
                differences.Add(always.ReadScreen(), turning.ReadScreen());
            }
            foreach (string error in differences.All.Where(static error => !IsOver(error)))
                errors.Add($"{second} s: {error}");
            foreach (string sound in turning.TakeSounds().Except(always.TakeSounds()).Except(justNow))
                if (sound.StartsWith("hits/")) errors.Add($"{second} s: hears {sound}");
            turning.Do(static _ => Setting.Instance!.OnChangePlayer());
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));

        // Viewers may miss what has happened just before they switch: jumping coins, the mark of an attacker, lost
        // health, shaking leaves. Which of two attack clips is played is random, and the bars of minions and creatures
        // disappear when they would cross a face.
        static bool IsOver(string error) =>
            error.StartsWith("loose ") || error.Contains(" bush ") || error.Contains("Sequence: attack")
                || error.Contains(" minion_")
                || error.Contains(" neutral_") && error.Contains(" bar/")
                || error.EndsWith("but nothing") && (error.Contains("/strikes") || error.Contains("/danger"));

        // In these states of a hero, errors are most likely.
        bool IsAffected()
        {
            var frame = always.Session.Verified;
            foreach (var hero in frame.With<PlayerData, CharacterData>())
                if (frame.Get<PlayerData>(hero).Player.Slot == own
                    && frame.Get<CharacterData>(hero) is { BaseStats: var stats } unit)
                    return unit.PlayerState != PlayerState.Normal || stats.Shield.Value > 0
                        || stats.Health.Value < stats.Health.MaxValue / 2;
            return false;
        }
    }

    /// <summary>
    /// The input of the other players is random and arrives late. So the client predicts and shows a lot that never
    /// happens.
    /// </summary>
    [Theory]
    [MemberData(nameof(Matches), 1)]
    public void Match_looks_right_in_the_end_over_a_slow_connection(int match)
    {
        const int Seconds = 60;
        var config = Settings(match);
        var relay = NewRelay(match);
        var looks = new Dictionary<int, Dictionary<string, object>>();
        var others = Enumerable.Range(1, 5).Select(static slot => new RandomPlayer(slot, new())).ToArray();
        var link = new SimulatedLink(relay, config.ToByteArray(), seed: 1, delay: .1, jitter: .05, loss: .05);
        using (var far = new MatchViewer(new RelaySession(link, _ => GameData.Content.NewMatch(config), 0)))
            while (relay.Log.Count < Seconds * 60)
            {
                for (int slot = 1; slot < 6; slot++) Press(relay, slot, others[slot - 1]);
                relay.Close();
                far.Run();
                if (far.Tick / 60 % 10 == 9 && far.Tick % Pause == 0)
                    looks[far.Tick] = far.ReadScreen();
            }
        using var near = new MatchViewer(new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 0));
        var errors = new List<string>();
        foreach (var second in looks.GroupBy(static look => look.Key / 60).OrderBy(static second => second.Key))
        {
            var differences = new Differences();
            foreach (var (tick, look) in second.OrderBy(static look => look.Key))
            {
                if (tick > relay.Log.Count) break;
                near.Run(tick - near.Tick);
                differences.Add(near.ReadScreen(), look);
            }
            foreach (string error in differences.All) errors.Add($"{second.Key} s: {error}");
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    }
}
