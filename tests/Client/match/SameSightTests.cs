/*
 * Runs the same match for two or more onlookers who reach a moment in different ways, and reports
 * what then looks or sounds different. Play, or a test's own loop, first fills a relay's log;
 * sessions such as ReplaySession or Seat then simulate the match from it. A test brings its
 * onlookers to the same tick and hands them to Compare, or gathers their looks in Differences
 * itself. Faults are collected with the second they occurred in and asserted at the end, so one
 * failure lists them together. Onlookers move on while they are compared, so later steps must
 * start from their current ticks.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Client.Tests.Match;

/// <summary>Whoever looks at a match sees the same, however he has come to it.</summary>
[Trait("Long", "")]
public sealed class SameSightTests
{
    /// <summary>Pictures until whatever somebody saw begin has ended, and for which he then looks.</summary>
    const int Settling = 90, Looking = 60, Pause = 6;

    /// <summary>Four in a row show all heroes. VELMORA_MATCHES names others, such as 4-39: each has other teams, and goes another way.</summary>
    public static TheoryData<int> Matches(int step)
    {
        // Needs two numbers with a dash between them, the last one included; a single match is
        // written twice, as in 7-7.
        int[] range = [.. (Environment.GetEnvironmentVariable("VELMORA_MATCHES") ?? "0-3").Split('-').Select(int.Parse)];
        // The step picks multiples and doesn't count from the first match: 0-3 with step 2 gives 0
        // and 2, while 5-5 gives none.
        return [.. Enumerable.Range(range[0], range[1] - range[0] + 1).Where(match => match % step == 0)];
    }

    static RuntimeConfig Settings(int match)
    {
        // Everything that decides the match besides the log comes from here, so two sessions with
        // the same number start alike. The seed is 3 for match 0 and 4 for match 1.
        var config = GameData.Content.NewConfig();
        (config.Seed, config.MatchModeType, config.TeamSize, config.PlayersCount, config.LobbyTime) = (3 + match, MatchModeType.CreateRoom, 3, 6, 1);
        return config;
    }

    /// <summary>Six of the heroes, from this one on, play over it.</summary>
    static Relay NewRelay(int match)
    {
        // A copy, because Shuffle works in place and would otherwise reorder the game's own list
        // for all other tests.
        HeroInfo[] heroes = [.. GameData.Heroes];
        // Four matches share one order, as match / 4 is the seed: 4 to 7 all use 1. Thus each four
        // take their heroes from the same shuffled list, six at a time.
        if (match >= 4) new Random(match / 4).Shuffle(heroes);
        var relay = new Relay(new MatchRules());
        // Slots 0 to 2 form team 0, and 3 to 5 team 1. Match 5 has 5 % 4 = 1 and so starts at hero
        // 6 of its order: slot 2 gets hero 8, unless the list is shorter and starts over.
        for (int slot = 0; slot < 6; slot++)
            relay.Record(slot, LocalMatch.Player(heroes[(match % 4 * 6 + slot) % heroes.Length], slot / 3, "P" + slot) with { UserId = "P" + slot });
        return relay;
    }

    /// <summary>Three heroes are steered by bots, the others by people who press whatever they like.</summary>
    /// <param name="after">so many seconds more are seen when the first team has given up</param>
    static (RuntimeConfig Config, TickLog Log) Play(int match, int seconds, int after = 0)
    {
        // Slots 1, 2 and 4 are people, which leaves 0, 3 and 5 to bots. The seed differs for each
        // slot and match: match 1, slot 2 gives 8.
        var relay = NewRelay(match);
        (int Slot, RandomPlayer Player)[] people = [.. ((int[])[1, 2, 4]).Select(slot => (slot, new RandomPlayer(match * 6 + slot, new())))];
        for (int tick = 0; tick < seconds * 60; tick++)
        {
            // Pressed before the tick is closed, so that it belongs to this tick and not to the
            // next.
            foreach (var (slot, player) in people) Press(relay, slot, player);
            relay.Close();
        }
        // All three of team 0 agree, so team 1 wins. This happens after the last played tick, and
        // the seconds that follow are closed without input from the people.
        for (int slot = 0; after > 0 && slot < 3; slot++) relay.Command(slot, new SurrenderCommand { IsSurrender = true, IsAgree = true });
        for (int tick = 0; tick < after * 60; tick++) relay.Close();
        return (Settings(match), relay.Log);
    }

    /// <summary>
    /// Gives the open tick one player's input, and a command if he has one; null means that he
    /// gives none this time.
    /// </summary>
    static void Press(Relay relay, int slot, RandomPlayer player)
    {
        relay.Input(slot, relay.Open, player.NextInput());
        if (player.NextCommand() is { } command) relay.Command(slot, command);
    }

    /// <summary>A player's seat on a perfect line. Who comes back to it goes through what he has missed at once.</summary>
    sealed class Seat(MatchSetup setup, TickLog log, int slot, int from = 0) : Session(setup, slot)
    {
        /// <summary>
        /// The most ticks that one call to Advance makes up for.
        /// </summary>
        const int AtOnce = 250;
        readonly TickInput input = new();

        /// <summary>
        /// Nothing is guessed on a perfect line, so what is shown is the confirmed frame itself.
        /// </summary>
        public override Frame Predicted => Verified;
        public override TickLog Recording => log;

        protected override void Advance(double seconds)
        {
            // Set before the ticks run, so it holds for the whole batch, including the one that
            // reaches the present.
            IsHurrying = Verified.Tick < from;
            // Ignores the seconds: one call is one tick, or up to 250 while behind. With from =
            // 600 the calls run 250, 250 and 100 ticks, then one each. The batch never goes beyond
            // from, so a seat arrives exactly there.
            for (int ticks = Math.Clamp(from - Verified.Tick, 1, AtOnce); ticks > 0; ticks--)
            {
                log.Read(log[Verified.Tick], input);
                RunVerified(input);
            }
        }

        /// <summary>Others know the match better: it is run again from its first tick.</summary>
        public void StartAgain()
        {
            // Has to be read before the copy below, which sets the tick back to the start; it is
            // how far the seat must catch up.
            from = Verified.Tick;
            using var first = Setup.FirstFrame();
            // Copied into the existing frame, so whoever holds Verified keeps the same object, and
            // the first frame can be disposed.
            Verified.CopyFrom(first);
            // It still holds the input of a much later tick, which mustn't reach the first one.
            input.Clear();
        }
    }

    /// <summary>What has looked different for as long as they looked.</summary>
    sealed class Differences
    {
        /// <summary>
        /// Null until the first look, and empty once nothing has differed throughout; the two must
        /// be kept apart, or a later difference would start the list anew.
        /// </summary>
        Dictionary<string, string>? found;

        public void Add(Dictionary<string, object> one, Dictionary<string, object> other)
        {
            // Takes the keys of both, so something that only one of them sees counts too and is
            // told as "nothing" for the other.
            var now = one.Keys.Union(other.Keys).Where(key => !IsSame(one.GetValueOrDefault(key), other.GetValueOrDefault(key)))
                .ToDictionary(static key => key, key => $"{key}: {one.GetValueOrDefault(key) ?? "nothing"}, but {other.GetValueOrDefault(key) ?? "nothing"}");
            // Keeps a difference only if it was there in every look so far, with its latest
            // values. What differs in looks 1 and 2 but not in 3 is dropped, even if it returns in
            // 4.
            found = found == null ? now : now.Where(difference => found.ContainsKey(difference.Key)).ToDictionary();
        }

        /// <summary>
        /// Lines of the kill feed that the latecomer lacks are forgiven; those that he alone sees
        /// are not.
        /// </summary>
        public IEnumerable<string> All =>
            found?.Values.Where(static difference => !(difference.StartsWith(Onlooker.KillFeed) && difference.EndsWith("but nothing"))).Order()
                ?? Enumerable.Empty<string>();
    }

    /// <summary>
    /// The first onlooker is the measure for the others. Being an iterator, it does nothing until
    /// its result is enumerated, and it must be enumerated to the end for the panels to be closed
    /// again. It leaves everyone 150 pictures further on.
    /// </summary>
    static IEnumerable<string> Compare(Onlooker one, params Onlooker[] others)
    {
        Onlooker[] all = [one, .. others];
        // Statistics and shop are opened so that their contents are compared as well; who watches
        // a replay has no shop.
        foreach (var who in all)
        {
            who.Do(static scene =>
            {
                Panel.Of<StatisticsView>(scene).Open();
                if (!MatchSimulation.IsWatching) Panel.Of<Client.Match.Shop>(scene).Open();
            });
            // Throws away what was heard before, so that the sounds below stem from the settling
            // time alone.
            who.Hear();
            who.Run(Settling);
        }
        string[] heard = one.Hear();
        // Works one way: a sound that the other hears too much is a fault, one that he misses is
        // not. Sounds outside match/ and hits/ are passed over.
        foreach (var other in others)
            foreach (string sound in other.Hear().Except(heard))
                if (sound.StartsWith("match/") || sound.StartsWith("hits/")) yield return "hears " + sound;
        var differences = others.ToDictionary(static other => other, static _ => new Differences());
        // Makes 60 / 6 = 10 looks, and a difference must last through all of them to be reported.
        for (int i = 0; i < Looking; i += Pause)
        {
            one.Run(Pause);
            var look = one.Look();
            foreach (var (other, his) in differences)
            {
                other.Run(Pause);
                // At different ticks everything that moves would differ, and the faults would say
                // nothing about how the onlooker came.
                Assert.Equal(one.Tick, other.Tick);
                his.Add(look, other.Look());
            }
        }
        foreach (var who in all)
            who.Do(static scene =>
            {
                Panel.Of<StatisticsView>(scene).Close();
                if (!MatchSimulation.IsWatching) Panel.Of<Client.Match.Shop>(scene).Close();
            });
        foreach (string fault in differences.Values.SelectMany(static his => his.All)) yield return fault;
    }

    /// <summary>Music plays on, and a blow that had begun before is still heard.</summary>
    static bool IsNews(string sound) => !sound.StartsWith("music/") && !sound.EndsWith("/attack");

    /// <summary>
    /// Numbers and places may be off by less than .05, so 1 and 1.04 are the same; everything else
    /// must be equal, and a missing value equals only another missing one.
    /// </summary>
    static bool IsSame(object? one, object? other) => (one, other) switch
    {
        (float a, float b) => MathF.Abs(a - b) < .05f,
        (Vector2 a, Vector2 b) => Vector2.Distance(a, b) < .05f,
        _ => Equals(one, other),
    };

    /// <summary>
    /// One onlooker sees the match without a break, the other leaps to every twentieth second up to
    /// 220. Both then turn to the next hero, so each stop is compared through other eyes.
    /// </summary>
    [Theory]
    [MemberData(nameof(Matches), 1)]
    public void Who_jumps_in_a_replay_sees_what_he_would_have_seen(int match)
    {
        var (config, log) = Play(match, 240);
        ReplaySession Replay() => new(GameData.Content.NewMatch(config), log);
        using var always = new Onlooker(Replay());
        using var jumping = new Onlooker(Replay());
        var faults = new List<string>();
        for (int second = 20; second < 236; second += 20)
        {
            while (always.Tick < second * 60) always.Run();
            jumping.Hear();
            // Smoke already in the air before the jump isn't held against it below.
            bool isSmoky = jumping.Look().ContainsKey("loose fx/death_puff");
            // He looks for the place: too far back, and there.
            foreach (int away in (int[])[-1000, 0])
            {
                // Emptied before each of the two jumps, so what is read after the loop was heard
                // during the second one.
                jumping.Hear();
                ((ReplaySession)jumping.Session).JumpTo((double)(always.Tick + away) / log.Count);
                // Runs at least one picture even if the tick is far enough already.
                do jumping.Run();
                while (jumping.Tick < always.Tick + away);
            }
            foreach (string sound in jumping.Hear().Where(IsNews)) faults.Add($"{second} s: hears {sound}");
            if (!isSmoky && jumping.Look().ContainsKey("loose fx/death_puff")) faults.Add($"{second} s: sees mice go up in smoke");
            // A jump may end beyond the wanted tick; the other makes up for it, as Compare insists
            // on equal ticks.
            always.Run(jumping.Tick - always.Tick);
            foreach (var who in (Onlooker[])[always, jumping]) who.Do(static _ => Setting.Instance!.OnChangePlayer());
            foreach (string fault in Compare(always, jumping)) faults.Add($"{second} s: {fault}");
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    }

    /// <summary>Towers have come down on the way, and the palace falls for both. One match is seen with the eyes of who wins.</summary>
    [Theory]
    [MemberData(nameof(Matches), 2)]
    public void Who_jumps_past_the_end_sees_how_it_has_ended(int match)
    {
        // In seconds. The log is 320 s long, and this test stops at about 302 + 10 + 2.5 s, so
        // After can't be much shorter.
        const int Begun = 10, End = 300, After = 20;
        // Matches has step 2 here, so of each four numbers one is seen by the winners and one by
        // the losers.
        bool hasWon = match % 4 == 0;
        var (config, log) = Play(match, End, After);
        using var always = new Onlooker(new ReplaySession(GameData.Content.NewMatch(config), log));
        using var jumping = new Onlooker(new ReplaySession(GameData.Content.NewMatch(config), log));
        foreach (var who in (Onlooker[])[always, jumping])
        {
            JumpTo(who, Begun);
            // Three changes lead from team 0, which gives up, to a hero of the other team.
            for (int i = 0; hasWon && i < 3; i++) who.Do(static _ => Setting.Instance!.OnChangePlayer());
        }
        // This one lives through the last ten seconds and the end itself, while the other leaps
        // from second 10 to 302, straight past both.
        JumpTo(always, End - 10);
        always.Run((End + 2) * 60 - always.Tick);
        JumpTo(jumping, End + 2);
        always.Run(jumping.Tick - always.Tick);
        // Makes sure that the match is over by now; otherwise two equal pictures of a running game
        // would pass.
        Assert.Equal(GamePlayStatus.Finished, always.Session.Verified.Global.Status);
        always.Run(10 * 60);
        jumping.Run(10 * 60);
        string[] faults = [.. Compare(always, jumping)];
        Assert.True(faults.Length == 0, string.Join('\n', faults));
        jumping.Do(scene => Assert.True(scene.Root.Seek(hasWon ? "WinLogo" : "DefeatLogo") is { IsShown: true }));

        // JumpTo wants a share of the log: second 302 is 302 / 320 = .94. Without the cast the
        // division would give 0.
        void JumpTo(Onlooker who, int second)
        {
            ((ReplaySession)who.Session).JumpTo(second / (double)(End + After));
            while (who.Tick < second * 60) who.Run();
        }
    }

    /// <summary>In practice he takes another one whatever he is just doing.</summary>
    [Fact]
    public void Who_takes_another_hero_sees_nothing_more_of_the_last_one()
    {
        const int Second = 60, Begun = 20 * Second;
        var config = GameData.Content.NewConfig();
        (config.Seed, config.MatchModeType, config.TeamSize, config.PlayersCount, config.LobbyTime) = (3, MatchModeType.Practice, 1, 1, 1);
        (config.Playground, config.GameNetMode, config.AiPlayerCount, config.IsFillAi) = (true, GameNetMode.Local, 1, true);
        var relay = new Relay(new MatchRules());
        var player = new RandomPlayer(1, new());
        var exchanges = new List<int>();
        for (int tick = 0; tick < 80 * Second; tick++)
        {
            Press(relay, 0, player);
            // For the first 20 s he gains a level each second, so that the heroes are well grown
            // before the first exchange.
            if (tick < Begun && tick % Second == 0) relay.Command(0, new PracticeSettingCommand { IsLevelUp = true, IsCooling = true });
            // Tick 0 seats the player. Exchanges come at 1600, 2000 and so on to 4400, as 1200
            // itself isn't after Begun; each names the next hero: 1600 / 400 = 4, then 5.
            if (tick == 0 || tick > Begun && tick % 400 == 0)
            {
                relay.Record(0, LocalMatch.Player(GameData.Heroes[tick / 400 % GameData.Heroes.Length], 0, "P0"));
                if (tick > 0) exchanges.Add(tick);
            }
            relay.Close();
        }
        using var always = new Onlooker(new ReplaySession(GameData.Content.NewMatch(config), relay.Log));
        using var jumping = new Onlooker(new ReplaySession(GameData.Content.NewMatch(config), relay.Log));
        var faults = new List<string>();
        // The jump lands ten ticks or slightly more after the exchange. Comparing takes 150
        // pictures, which ends before the next exchange 400 ticks later.
        foreach (int tick in exchanges)
        {
            while (always.Tick < tick + 10) always.Run();
            ((ReplaySession)jumping.Session).JumpTo((double)always.Tick / relay.Log.Count);
            while (jumping.Tick < always.Tick) jumping.Run();
            always.Run(jumping.Tick - always.Tick);
            // Differences in minions are left out, for this test is about the hero.
            foreach (string fault in Compare(always, jumping).Where(static fault => !fault.Contains(" minion_"))) faults.Add($"{tick / Second} s: {fault}");
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    }

    /// <summary>One after the other takes a hero, and makes sure of him two seconds later.</summary>
    [Fact]
    public void Who_comes_while_heroes_are_chosen_sees_who_has_whom()
    {
        var config = Settings(0);
        config.LobbyTime = 30;
        RuntimePlayer[] people = [.. Enumerable.Range(0, 6).Select(static slot => LocalMatch.Player(GameData.Heroes[slot], slot / 3, "P" + slot))];
        // Everyone starts without a hero, with index -1 and not locked; the records below fill
        // this in bit by bit.
        var relay = new Relay(new MatchRules())
            { People = [.. people.Select(static player => player with { HeroIndex = -1, HeroPrototype = default, Lock = false })] };
        for (int tick = 0; tick < 38 * 60; tick++)
        {
            // From second 3 on, each slot has four seconds: it takes its hero in the first and
            // locks him in the third. At second 7, 7 - 3 = 4 gives slot 1 unlocked, and at 9 he is
            // locked. Slot 5 ends the row at 25.
            if (tick % 60 == 0 && tick / 60 - 3 is >= 0 and < 24 and var second && second / 4 is var slot)
                if (second % 4 % 2 == 0) relay.Record(slot, people[slot] with { Lock = second % 4 == 2 });
            relay.Close();
        }
        using var always = new Onlooker(new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 1));
        var faults = new List<string>();
        // Chosen to meet each stage: nobody has a hero at 1, slot 1 has one that isn't locked at
        // 8, three are locked at 14, all six at 26, and at 31 the lobby time of 30 s is over.
        foreach (int second in (int[])[1, 8, 14, 26, 31])
        {
            always.Run(second * 60 - always.Tick);
            // A new latecomer for each moment, who has to catch up from the first tick to where
            // the other is.
            using var late = new Onlooker(new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 1, from: always.Tick));
            late.Run();
            while (late.Tick < always.Tick) late.Run();
            always.Run(late.Tick - always.Tick);
            foreach (string fault in Compare(always, late)) faults.Add($"{second} s: {fault}");
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    }

    /// <summary>Another one never left, but his game has to run the match again from its first tick.</summary>
    [Theory]
    [MemberData(nameof(Matches), 1)]
    public void Who_comes_back_sees_what_he_would_have_seen(int match)
    {
        var (config, log) = Play(match, 240);
        Seat NewSeat(int from = 0) => new(GameData.Content.NewMatch(config), log, slot: 0, from);
        using var always = new Onlooker(NewSeat());
        using var again = new Onlooker(NewSeat());
        var faults = new List<string>();
        for (int second = 60; second < 236; second += 60)
        {
            // Comparing has moved both on, so each runs just the ticks still missing up to the
            // full minute.
            foreach (var who in (Onlooker[])[always, again]) who.Run(second * 60 - who.Tick);
            // Left open while the match starts again, so that a panel in use goes through it too.
            again.Do(static scene => Panel.Of<StatisticsView>(scene).Open());
            ((Seat)again.Session).StartAgain();
            // Two ways of return: "back" is a new scene that has seen nothing, "again" an old one
            // whose frame is set back under it.
            using var back = new Onlooker(NewSeat(from: always.Tick));
            foreach (var (name, who) in (ReadOnlySpan<(string, Onlooker)>)[("back", back), ("again", again)])
            {
                // What can be read before catching up is no news; whatever appears on the way
                // would be old events told as if they had just happened.
                string[] known = [.. who.Read()];
                who.Hear();
                while (who.Tick < always.Tick) who.Run();
                foreach (string told in (string[])[.. who.Hear().Where(IsNews), .. who.Read().Except(known)])
                    faults.Add($"{second} s, {name}: is told {told}");
            }
            // Closed here because Compare opens it for everyone itself.
            again.Do(static scene => Panel.Of<StatisticsView>(scene).Close());
            foreach (string fault in Compare(always, back, again)) faults.Add($"{second} s: {fault}");
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    }

    /// <summary>Two see the same replay. One follows his own hero all the time; the other comes to him from the others, again and again.</summary>
    [Theory]
    [MemberData(nameof(Matches), 1)]
    public void Who_turns_to_a_hero_sees_and_hears_what_he_would_have_seen_and_heard_with_him(int match)
    {
        const int Step = 30, Glance = 12, Gazing = 30, Echo = 3;            // in so many ticks no sound begins twice
        var (config, log) = Play(match, 240);
        // Both are bots' slots, one in each team, as people have 1, 2 and 4.
        int own = match % 2 == 0 ? 3 : 0;               // bots, who go where there is trouble
        ReplaySession Replay() => new(GameData.Content.NewMatch(config), log);
        using var always = new Onlooker(Replay(), "P" + own);
        using var turning = new Onlooker(Replay());
        var faults = new List<string>();
        while (always.Tick < 236 * 60)
        {
            // Splits the 30 ticks into 27 and 3, so that the sounds of the last 3 can be kept
            // apart: they may reach the other with a slight delay and are forgiven below.
            always.Run(Step - Echo);
            always.Hear();
            always.Run(Echo);
            turning.Run(Step);
            string[] justNow = [.. always.Hear()];
            // Looks whenever the hero is in trouble, and otherwise once in 20 s. Ticks grow by 30
            // a round here, so the rest is below 30 at 1200, 2400 and so on.
            if (!HasTrouble() && always.Tick % (20 * 60) >= Step) continue;
            int second = always.Tick / 60;
            turning.Hear();
            // Changes hero until the followed one has the wanted slot; if nobody had it, this
            // would not end.
            for (bool isThere = false; !isThere;)
                turning.Do(_ =>
                {
                    Setting.Instance!.OnChangePlayer();
                    isThere = MatchSimulation.Verified!.Get<PlayerData>(GameManager.GetLocalPlayer()).Player.Slot == own;
                });
            always.Run(Glance);
            turning.Run(Glance);
            var differences = new Differences();
            // After 12 ticks to settle come three looks, at 18, 24 and 30; with the ticks above, a
            // round that looks takes 60.
            for (int i = Glance; i < Gazing; i += Pause)
            {
                always.Run(Pause);
                turning.Run(Pause);
                differences.Add(always.Look(), turning.Look());
            }
            foreach (string fault in differences.All.Where(static fault => !IsOver(fault))) faults.Add($"{second} s: {fault}");
            foreach (string sound in turning.Hear().Except(always.Hear()).Except(justNow))
                if (sound.StartsWith("hits/")) faults.Add($"{second} s: hears {sound}");
            // Turns away once more, so that the next round comes to the hero from another one
            // again.
            turning.Do(static _ => Setting.Instance!.OnChangePlayer());
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));

        // He needn't see what has just passed: gold that springs, who has struck, how much life was lost, leaves that shake.
        // Which of two blows somebody strikes is left to chance, and the bar of a mouse or a wild animal goes when it would cross a face.
        static bool IsOver(string fault) =>
            fault.StartsWith("loose ") || fault.Contains(" bush ") || fault.Contains("Sequence: attack") || fault.Contains(" minion_")
                || fault.Contains(" neutral_") && fault.Contains(" bar/")
                || fault.EndsWith("but nothing") && (fault.Contains("/strikes") || fault.Contains("/danger"));

        // Then there is most to be mistaken.
        bool HasTrouble()
        {
            var frame = always.Session.Verified;
            // The pattern always fits and merely names the parts. Trouble is any state but the
            // normal one, a shield, or less than half of full health; a hero not in the frame has
            // none.
            foreach (var hero in frame.With<PlayerData, CharacterData>())
                if (frame.Get<PlayerData>(hero).Player.Slot == own && frame.Get<CharacterData>(hero) is { BaseStats: var stats } unit)
                    return unit.PlayerState != PlayerState.Normal || stats.Shield.Value > 0 || stats.Health.Value < stats.Health.MaxValue / 2;
            return false;
        }
    }

    /// <summary>The others steer at random, and what they do is known late: much of what is shown at first never happens.</summary>
    [Theory]
    [MemberData(nameof(Matches), 1)]
    public void Who_plays_over_a_long_line_sees_in_the_end_what_is(int match)
    {
        const int Seconds = 60;
        var config = Settings(match);
        var relay = NewRelay(match);
        var looks = new Dictionary<int, Dictionary<string, object>>();
        // Slot 0 belongs to the far player himself, and nothing is pressed for him here.
        var others = Enumerable.Range(1, 5).Select(static slot => new RandomPlayer(slot, new())).ToArray();
        using (var far = new Onlooker(new RelaySession(new UnsteadyLink(relay, config.ToByteArray(), seed: 1, delay: .1, jitter: .05, loss: .05),
            _ => GameData.Content.NewMatch(config), 0)))
            while (relay.Log.Count < Seconds * 60)
            {
                for (int slot = 1; slot < 6; slot++) Press(relay, slot, others[slot - 1]);
                relay.Close();
                far.Run();
                // Looks during every tenth second, 9, 19 and so on to 59, at each sixth tick. If a
                // tick is seen twice, the later picture replaces the earlier.
                if (far.Tick / 60 % 10 == 9 && far.Tick % Pause == 0) looks[far.Tick] = far.Look();
            }
        // Plays the finished log without delay, and so shows what really happened at the ticks
        // noted above.
        using var near = new Onlooker(new Seat(GameData.Content.NewMatch(config), relay.Log, slot: 0));
        var faults = new List<string>();
        // Each second is judged by itself, in order, because the near seat can only go forward. A
        // wrong guess that is put right within the second leaves no fault; one that lasts through
        // all its looks does.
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
