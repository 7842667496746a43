using Velmora.Client.Match;
using Velmora.Screen.Puppets;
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
    /// Rendered frames before a comparison. Some effects begin before a viewer joins, and end in this time.
    /// </summary>
    const int SettlingFrames = 90;

    /// <summary>Rendered frames for which the screens are compared, and frames between two comparisons.</summary>
    const int ComparedFrames = 60, FramesBetweenComparisons = 6;

    /// <summary>
    /// Returns the matches to test. Four matches in a row show all heroes. VELMORA_MATCHES selects other matches, such
    /// as 4-39, with other teams.
    /// </summary>
    /// <param name="step">1 for all matches, 2 for every second match</param>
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
            relay.ReceiveRecord(slot, LocalMatch.CreatePlayer(hero, slot / 3, "P" + slot) with { UserId = "P" + slot });
        }
        return relay;
    }

    /// <summary>Plays a match. Bots control three of the heroes, random input the others.</summary>
    /// <param name="secondsAfterSurrender">seconds to go on after the first team has surrendered</param>
    static (RuntimeConfig Config, TickLog Log) Play(int match, int seconds, int secondsAfterSurrender = 0)
    {
        var relay = NewRelay(match);
        (int Slot, RandomPlayer Player)[] randomPlayers =
            [.. ((int[])[1, 2, 4]).Select(slot => (slot, new RandomPlayer(match * 6 + slot, new())))];
        for (int tick = 0; tick < seconds * 60; tick++)
        {
            foreach (var (slot, player) in randomPlayers) PlayRandomly(relay, slot, player);
            relay.CloseTick();
        }
        for (int slot = 0; secondsAfterSurrender > 0 && slot < 3; slot++)
            relay.ReceiveCommand(slot, new SurrenderCommand { IsSurrender = true, IsAgree = true });
        for (int tick = 0; tick < secondsAfterSurrender * 60; tick++) relay.CloseTick();
        return (Settings(match), relay.Log);
    }

    static void PlayRandomly(Relay relay, int slot, RandomPlayer player)
    {
        relay.ReceiveInput(slot, relay.OpenTick, player.NextInput());
        if (player.NextCommand() is { } command) relay.ReceiveCommand(slot, command);
    }

    /// <summary>
    /// A player's session with a perfect connection. If the player returns late, the session runs through all missed
    /// ticks at once.
    /// </summary>
    sealed class Seat(MatchSetup setup, TickLog log, int slot, int returnTick = 0) : Session(setup, slot)
    {
        const int MaxTicksPerUpdate = 250;
        readonly TickInput input = new();

        public override Frame Predicted => Verified;
        public override TickLog Recording => log;

        protected override void Advance(double seconds)
        {
            IsFastForwarding = Verified.Tick < returnTick;
            for (int ticks = Math.Clamp(returnTick - Verified.Tick, 1, MaxTicksPerUpdate); ticks > 0; ticks--)
            {
                log.Read(log[Verified.Tick], input);
                RunVerified(input);
            }
        }

        /// <summary>
        /// Runs the match again from its first tick, as a client does when its state turns out to be wrong.
        /// </summary>
        public void RestartMatch()
        {
            returnTick = Verified.Tick;
            using var firstFrame = Setup.FirstFrame();
            Verified.CopyFrom(firstFrame);
            input.Clear();
        }
    }

    /// <summary>The differences between two viewers' screens that exist in all comparisons.</summary>
    sealed class Differences
    {
        Dictionary<string, string>? repeatedDifferences;

        public void Add(Dictionary<string, object> screen, Dictionary<string, object> otherScreen)
        {
            var differences = screen.Keys.Union(otherScreen.Keys)
                .Where(key => !IsSame(screen.GetValueOrDefault(key), otherScreen.GetValueOrDefault(key)))
                .ToDictionary(static key => key, Describe);
            repeatedDifferences = repeatedDifferences == null ? differences
                : differences.Where(difference => repeatedDifferences.ContainsKey(difference.Key)).ToDictionary();

            string Describe(string key) => $"{key}: {screen.GetValueOrDefault(key, "nothing")}, "
                + $"but {otherScreen.GetValueOrDefault(key, "nothing")}";
        }

        public IEnumerable<string> Errors
        {
            get
            {
                if (repeatedDifferences == null) return [];
                return repeatedDifferences.Values.Where(static difference =>
                    !(difference.StartsWith(MatchViewer.KillFeed) && difference.EndsWith("but nothing"))).Order();
            }
        }
    }

    static IEnumerable<string> Compare(MatchViewer reference, params MatchViewer[] others)
    {
        MatchViewer[] viewers = [reference, .. others];
        foreach (var viewer in viewers)
        {
            viewer.Invoke(static scene =>
            {
                Panel.GetOrCreate<StatisticsView>(scene).Open();
                if (!MatchSimulation.IsWatching) Panel.GetOrCreate<Client.Match.Shop>(scene).Open();
            });
            viewer.TakeSounds();
            viewer.Run(SettlingFrames);
        }
        string[] sounds = reference.TakeSounds();
        foreach (var other in others)
            foreach (string sound in other.TakeSounds().Except(sounds))
                if (sound.StartsWith("match/") || sound.StartsWith("hits/")) yield return "hears " + sound;
        var differences = others.ToDictionary(static other => other, static _ => new Differences());
        for (int i = 0; i < ComparedFrames; i += FramesBetweenComparisons)
        {
            reference.Run(FramesBetweenComparisons);
            var referenceScreen = reference.ReadScreen();
            foreach (var (other, difference) in differences)
            {
                other.Run(FramesBetweenComparisons);
                Assert.Equal(reference.Tick, other.Tick);
                difference.Add(referenceScreen, other.ReadScreen());
            }
        }
        foreach (var viewer in viewers)
            viewer.Invoke(static scene =>
            {
                Panel.GetOrCreate<StatisticsView>(scene).Close();
                if (!MatchSimulation.IsWatching) Panel.GetOrCreate<Client.Match.Shop>(scene).Close();
            });
        foreach (string error in differences.Values.SelectMany(static difference => difference.Errors))
            yield return error;
    }

    /// <summary>
    /// Returns whether a sound is an error if it is heard during a jump. Music may continue, and so may attacks that
    /// have begun before.
    /// </summary>
    static bool IsError(string sound) => !sound.StartsWith("music/") && !sound.EndsWith("/attack");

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
        using var reference = new MatchViewer(Replay());
        using var jumpingViewer = new MatchViewer(Replay());
        var errors = new List<string>();
        for (int second = 20; second < 236; second += 20)
        {
            while (reference.Tick < second * 60) reference.Run();
            jumpingViewer.TakeSounds();
            bool hadSmoke = jumpingViewer.ReadScreen().ContainsKey("loose fx/death_puff");
            // The viewer first jumps too far back, then to the right place.
            foreach (int offset in (int[])[-1000, 0])
            {
                jumpingViewer.TakeSounds();
                ((ReplaySession)jumpingViewer.Session).JumpTo((double)(reference.Tick + offset) / log.Count);
                do jumpingViewer.Run();
                while (jumpingViewer.Tick < reference.Tick + offset);
            }
            foreach (string sound in jumpingViewer.TakeSounds().Where(IsError))
                errors.Add($"{second} s: hears {sound}");
            if (!hadSmoke && jumpingViewer.ReadScreen().ContainsKey("loose fx/death_puff"))
                errors.Add($"{second} s: sees the smoke of dead minions");
            reference.Run(jumpingViewer.Tick - reference.Tick);
            foreach (var viewer in (MatchViewer[])[reference, jumpingViewer])
                viewer.Invoke(static _ => Setting.Instance!.OnChangePlayer());
            foreach (string error in Compare(reference, jumpingViewer)) errors.Add($"{second} s: {error}");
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
        const int StartSecond = 10, EndSecond = 300, SecondsAfterEnd = 20;
        bool followsWinner = match % 4 == 0;
        var (config, log) = Play(match, EndSecond, SecondsAfterEnd);
        using var reference = new MatchViewer(new ReplaySession(GameData.Content.NewMatch(config), log));
        using var jumpingViewer = new MatchViewer(new ReplaySession(GameData.Content.NewMatch(config), log));
        foreach (var viewer in (MatchViewer[])[reference, jumpingViewer])
        {
            JumpTo(viewer, StartSecond);
            for (int i = 0; followsWinner && i < 3; i++) viewer.Invoke(static _ => Setting.Instance!.OnChangePlayer());
        }
        JumpTo(reference, EndSecond - 10);
        reference.Run((EndSecond + 2) * 60 - reference.Tick);
        JumpTo(jumpingViewer, EndSecond + 2);
        reference.Run(jumpingViewer.Tick - reference.Tick);
        Assert.Equal(GamePlayStatus.Finished, reference.Session.Verified.Global.Status);
        reference.Run(10 * 60);
        jumpingViewer.Run(10 * 60);
        string[] errors = [.. Compare(reference, jumpingViewer)];
        Assert.True(errors.Length == 0, string.Join('\n', errors));
        jumpingViewer.Invoke(scene =>
            Assert.True(scene.Root.FindOrNull(followsWinner ? "WinLogo" : "DefeatLogo") is { IsShown: true }));

        void JumpTo(MatchViewer viewer, int second)
        {
            ((ReplaySession)viewer.Session).JumpTo(second / (double)(EndSecond + SecondsAfterEnd));
            while (viewer.Tick < second * 60) viewer.Run();
        }
    }

    /// <summary>In practice, players can exchange their hero at any time, whatever it is doing.</summary>
    [Fact]
    public void Replay_shows_nothing_of_a_hero_that_was_exchanged()
    {
        const int TicksPerSecond = 60, FirstExchange = 20 * TicksPerSecond;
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
        for (int tick = 0; tick < 80 * TicksPerSecond; tick++)
        {
            PlayRandomly(relay, 0, player);
            if (tick < FirstExchange && tick % TicksPerSecond == 0)
                relay.ReceiveCommand(0, new PracticeSettingCommand { IsLevelUp = true, IsCooling = true });
            if (tick == 0 || tick > FirstExchange && tick % 400 == 0)
            {
                relay.ReceiveRecord(0, LocalMatch.CreatePlayer(GameData.Heroes[tick / 400 % GameData.Heroes.Length], 0,
                    "P0"));
                if (tick > 0) exchanges.Add(tick);
            }
            relay.CloseTick();
        }
        using var reference = new MatchViewer(new ReplaySession(GameData.Content.NewMatch(config), relay.Log));
        using var jumpingViewer = new MatchViewer(new ReplaySession(GameData.Content.NewMatch(config), relay.Log));
        var errors = new List<string>();
        foreach (int tick in exchanges)
        {
            while (reference.Tick < tick + 10) reference.Run();
            ((ReplaySession)jumpingViewer.Session).JumpTo((double)reference.Tick / relay.Log.Count);
            while (jumpingViewer.Tick < reference.Tick) jumpingViewer.Run();
            reference.Run(jumpingViewer.Tick - reference.Tick);
            foreach (string error in Compare(reference, jumpingViewer)
                .Where(static error => !error.Contains(" minion_")))
                errors.Add($"{tick / TicksPerSecond} s: {error}");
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
        var initialRecords = players.Select(static player =>
            player with { HeroIndex = -1, HeroPrototype = default, Lock = false });
        var relay = new Relay(new MatchRules()) { PlayerRecords = [.. initialRecords] };
        for (int second = 0; second < 38; second++)
        {
            int choosingSecond = second - 3;
            int slot = choosingSecond / 4;
            if (choosingSecond is >= 0 and < 24 && choosingSecond % 2 == 0)
                relay.ReceiveRecord(slot, players[slot] with { Lock = choosingSecond % 4 == 2 });
            for (int tick = 0; tick < 60; tick++) relay.CloseTick();
        }
        using var reference = new MatchViewer(new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 1));
        var errors = new List<string>();
        foreach (int second in (int[])[1, 8, 14, 26, 31])
        {
            reference.Run(second * 60 - reference.Tick);
            var seat = new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 1, returnTick: reference.Tick);
            using var lateViewer = new MatchViewer(seat);
            lateViewer.Run();
            while (lateViewer.Tick < reference.Tick) lateViewer.Run();
            reference.Run(lateViewer.Tick - reference.Tick);
            foreach (string error in Compare(reference, lateViewer)) errors.Add($"{second} s: {error}");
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
        Seat NewSeat(int returnTick = 0) => new(GameData.Content.NewMatch(config), log, slot: 0, returnTick);
        using var reference = new MatchViewer(NewSeat());
        using var restartedViewer = new MatchViewer(NewSeat());
        var errors = new List<string>();
        for (int second = 60; second < 236; second += 60)
        {
            foreach (var viewer in (MatchViewer[])[reference, restartedViewer]) viewer.Run(second * 60 - viewer.Tick);
            restartedViewer.Invoke(static scene => Panel.GetOrCreate<StatisticsView>(scene).Open());
            ((Seat)restartedViewer.Session).RestartMatch();
            using var returningViewer = new MatchViewer(NewSeat(returnTick: reference.Tick));
            foreach (var (name, viewer) in new[] { ("returned", returningViewer), ("restarted", restartedViewer) })
            {
                string[] oldMessages = [.. viewer.GetMessages()];
                viewer.TakeSounds();
                while (viewer.Tick < reference.Tick) viewer.Run();
                foreach (string sound in viewer.TakeSounds().Where(IsError))
                    errors.Add($"{second} s, {name}: plays {sound}");
                foreach (string message in viewer.GetMessages().Except(oldMessages))
                    errors.Add($"{second} s, {name}: shows {message}");
            }
            restartedViewer.Invoke(static scene => Panel.GetOrCreate<StatisticsView>(scene).Close());
            foreach (string error in Compare(reference, returningViewer, restartedViewer))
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
        // Ticks between two checks; ticks from a switch until the comparison begins; ticks until it ends; ticks within
        // which no sound starts twice.
        const int TicksBetweenChecks = 30, SettlingTicks = 12, ComparedTicks = 30, RepetitionTicks = 3;
        var (config, log) = Play(match, 240);
        int slot = match % 2 == 0 ? 3 : 0;               // both heroes belong to bots, which look for fights
        ReplaySession Replay() => new(GameData.Content.NewMatch(config), log);
        using var reference = new MatchViewer(Replay(), "P" + slot);
        using var switchingViewer = new MatchViewer(Replay());
        var errors = new List<string>();
        while (reference.Tick < 236 * 60)
        {
            reference.Run(TicksBetweenChecks - RepetitionTicks);
            reference.TakeSounds();
            reference.Run(RepetitionTicks);
            switchingViewer.Run(TicksBetweenChecks);
            string[] recentSounds = [.. reference.TakeSounds()];
            if (!IsErrorLikely() && reference.Tick % (20 * 60) >= TicksBetweenChecks) continue;
            int second = reference.Tick / 60;
            switchingViewer.TakeSounds();
            bool isFollowing = false;
            while (!isFollowing)
                switchingViewer.Invoke(_ =>
                {
                    Setting.Instance!.OnChangePlayer();
                    var followedHero = GameManager.GetLocalPlayer();
                    isFollowing = MatchSimulation.Verified!.Get<PlayerData>(followedHero).Player.Slot == slot;
                });
            reference.Run(SettlingTicks);
            switchingViewer.Run(SettlingTicks);
            var differences = new Differences();
            for (int i = SettlingTicks; i < ComparedTicks; i += FramesBetweenComparisons)
            {
                reference.Run(FramesBetweenComparisons);
                switchingViewer.Run(FramesBetweenComparisons);
                differences.Add(reference.ReadScreen(), switchingViewer.ReadScreen());
            }
            foreach (string error in differences.Errors.Where(static error => !IsAllowed(error)))
                errors.Add($"{second} s: {error}");
            foreach (string sound in switchingViewer.TakeSounds().Except(reference.TakeSounds()).Except(recentSounds))
                if (sound.StartsWith("hits/")) errors.Add($"{second} s: hears {sound}");
            switchingViewer.Invoke(static _ => Setting.Instance!.OnChangePlayer());
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));

        // Viewers may miss what has happened just before they switch: jumping coins, the mark of an attacker, lost
        // health, shaking leaves. Which of two attack clips is played is random, and the bars of minions and creatures
        // disappear when they would cross a face.
        static bool IsAllowed(string error) =>
            error.StartsWith("loose ") || error.Contains(" bush ")
                || error.Contains(nameof(SpriteClipPlayer.ClipName) + ": attack")
                || error.Contains(" minion_")
                || error.Contains(" neutral_") && error.Contains(" bar/")
                || error.EndsWith("but nothing") && (error.Contains("/strikes") || error.Contains("/danger"));

        // In these states of a hero, errors are most likely.
        bool IsErrorLikely()
        {
            var frame = reference.Session.Verified;
            foreach (var hero in frame.With<PlayerData, CharacterData>())
                if (frame.Get<PlayerData>(hero).Player.Slot == slot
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
    public void Match_shows_the_right_state_after_mispredictions_on_a_slow_connection(int match)
    {
        const int Seconds = 60;
        var config = Settings(match);
        var relay = NewRelay(match);
        var screens = new Dictionary<int, Dictionary<string, object>>();
        var otherPlayers = Enumerable.Range(1, 5).Select(static slot => new RandomPlayer(slot, new())).ToArray();
        var link = new SimulatedLink(relay, config.ToByteArray(), seed: 1, delay: .1, jitter: .05, loss: .05);
        using (var slowViewer = new MatchViewer(new RelaySession(link, _ => GameData.Content.NewMatch(config), 0)))
            while (relay.Log.Count < Seconds * 60)
            {
                for (int slot = 1; slot < 6; slot++) PlayRandomly(relay, slot, otherPlayers[slot - 1]);
                relay.CloseTick();
                slowViewer.Run();
                if (slowViewer.Tick / 60 % 10 == 9 && slowViewer.Tick % FramesBetweenComparisons == 0)
                    screens[slowViewer.Tick] = slowViewer.ReadScreen();
            }
        using var reference = new MatchViewer(new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 0));
        var errors = new List<string>();
        foreach (var second in screens.GroupBy(static screen => screen.Key / 60).OrderBy(static second => second.Key))
        {
            var differences = new Differences();
            foreach (var (tick, screen) in second.OrderBy(static screen => screen.Key))
            {
                if (tick > relay.Log.Count) break;
                reference.Run(tick - reference.Tick);
                differences.Add(reference.ReadScreen(), screen);
            }
            foreach (string error in differences.Errors) errors.Add($"{second.Key} s: {error}");
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    }
}
