/*
 * Follows matches from the first tick through confirmation, hero selection and preparation to the
 * start of play. Most tests use the nested Lobby, which holds one frame and the input of its next
 * tick: Send and SendCommand fill the input, Run steps the frame, and the assertions read the
 * global status, the player records and the seats of the bots. Messages that are sent without a
 * Run in between arrive in the same tick, and several tests depend on that. The last two tests
 * play scripted lobbies, one with predicted ticks that are undone, the other over a simulated
 * network.
 */
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests.Match;

/// <summary>The time from the first player record to the start of play, in each mode.</summary>
public class LobbyTests
{
    static readonly Content content = GameContent.Content;

    sealed class Lobby : IDisposable
    {
        /// <summary>
        /// There is room for one record and one command per slot, so a second Send for the same
        /// slot before the next Run replaces the first.
        /// </summary>
        readonly TickInput input = new();
        public readonly Frame Frame;

        public Lobby(MatchModeType mode, int players, Action<RuntimeConfig>? configure = null)
        {
            var config = content.NewConfig();
            config.MatchModeType = mode;
            config.PlayersCount = players;
            config.TeamSize = 3;
            config.LobbyTime = 30;
            config.Seed = 11;
            // This runs after the presets and can override any of them. It must stay before the
            // setup, which takes the finished config.
            configure?.Invoke(config);
            // The match has six slots even if PlayersCount is lower.
            Frame = new MatchSetup(new MatchRules(), content.Assets, config, 6, 11).FirstFrame();
        }

        public ref Globals Global => ref Frame.Global;

        public Lobby Send(int slot, RuntimePlayer player)
        {
            input.Slots[slot].Record = player;
            return this;
        }

        public Lobby SendCommand(int slot, INetworkMessage command)
        {
            input.Slots[slot].Command = command;
            return this;
        }

        /// <summary>
        /// There are 60 ticks in a second and at least one in a run, so Run(0) and Run(0.01) are
        /// both a single tick and Run(0.1) is six. The input is cleared after each step, so only
        /// the first tick of a run sees what was sent.
        /// </summary>
        public Lobby Run(double seconds, bool verified = true)
        {
            for (int i = 0; i < Math.Max(1, Math.Round(seconds * 60)); i++)
            {
                Frame.Step(input, verified);
                input.Clear();
            }
            return this;
        }

        /// <summary>
        /// Team A comes first. With one player in team 0 and teams of three, the first two entries
        /// are the team mates and the last three the opponents.
        /// </summary>
        public int[] BotHeroes =>
            [.. Seats(Global.AIPlayersTeamA).Concat(Seats(Global.AIPlayersTeamB)).Select(s => s.HeroIndex)];

        public RuntimePlayerData[] Seats(ListOf<RuntimePlayerData> list)
        {
            var seats = new List<RuntimePlayerData>();
            foreach (var seat in Frame.Open(list)) seats.Add(seat);
            return [.. seats];
        }

        public void Dispose() => Frame.Dispose();
    }

    /// <summary>
    /// Sending this record also confirms the match unless a test turns that off. A hero of -1 means
    /// no choice: the cast to uint makes it a huge number, so it fails the comparison like any
    /// index that is too high and leaves the prototype empty. Heroes 1 to 6 are the ones the player
    /// owns, from which the match draws if the player doesn't choose.
    /// </summary>
    static RuntimePlayer Player(int team, int hero = -1, bool isLocked = false) => new()
    {
        TeamID = team, HeroIndex = hero, Lock = isLocked, IsConfirmStartGame = true, UserId = "cat", Nickname = "Cat",
        UnLockHero = [1, 2, 3, 4, 5, 6],
        HeroPrototype = (uint)hero < content.Heroes.Length ? content.Heroes[hero].Prototype : default,
    };

    [Theory, InlineData(29.9, GamePlayStatus.Lobby), InlineData(30.1, GamePlayStatus.ConfirmStartGame)]
    public void Late_confirmation_doesnt_start_a_match_that_others_have_left(double seconds, GamePlayStatus expected)
    {
        using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi) = (5, true));
        // Five of the six players are bots, so one confirmation is enough while the wait lasts.
        // The two cases lie just before and just after its limit of 30 seconds.
        lobby.Run(seconds).Send(0, Player(0)).Run(.1);
        Assert.Equal(expected, lobby.Global.Status);
    }

    [Fact]
    public void Declined_match_ends_the_wait_and_only_blames_players_who_declined()
    {
        // Two of the six are bots, so the match waits for four players. Just player 0 confirms at
        // first.
        using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi) = (2, true));
        var undecided = Player(1) with { IsConfirmStartGame = false };
        SurrenderCommand refusal = new() { IsRefuse = true };
        lobby.Send(0, Player(0)).Send(1, undecided).Send(2, undecided).Send(3, undecided).Run(1);
        lobby.SendCommand(0, refusal).Run(.1);
        Assert.True(lobby.Global.GameTime < 2);               // this player has already confirmed
        lobby.SendCommand(1, refusal).SendCommand(3, refusal).Run(0);   // two players in the same tick
        // A refusal moves the clock on to the end of the confirmation time instead of changing the
        // status. From then on, the match accepts neither refusals nor confirmations.
        Assert.True(lobby.Global.GameTime >= lobby.Frame.Config.ConfirmTime);
        lobby.SendCommand(2, refusal).Run(.1);
        foreach (int lateSlot in (int[])[1, 2, 3]) lobby.Send(lateSlot, Player(1));
        lobby.Run(.1);
        Assert.Equal(GamePlayStatus.ConfirmStartGame, lobby.Global.Status);
        // Player 2 refused when the wait was already over, so only 1 and 3 are to blame.
        Assert.Equal([1, 3], Enumerable.Range(0, 4).Where(slot => LobbySystem.HasCancelled(lobby.Frame, slot)));
    }

    [Fact]
    public void New_player_gets_bots_with_easy_heroes_and_different_names()
    {
        using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi) = (5, true));
        lobby.Run(2);
        Assert.Equal(GamePlayStatus.ConfirmStartGame, lobby.Global.Status);
        lobby.Send(0, Player(0, hero: 2)).Run(1);
        Assert.Equal((GamePlayStatus.Lobby, 5), (lobby.Global.Status, lobby.BotHeroes.Length));
        // With the second above, this makes 29.9 of the 30 seconds. The next 0.2 seconds cross the
        // limit.
        lobby.Run(28.9);
        Assert.Equal(GamePlayStatus.Lobby, lobby.Global.Status);
        lobby.Run(0.2);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);

        // Both teams draw from short lists. That of the team mates also holds hero 2, which is
        // missing below because the player has chosen it.
        var heroes = lobby.BotHeroes;
        Assert.All(heroes[..2], hero => Assert.Contains(hero, (int[])[6, 0, 3]));   // not the player's own hero
        Assert.All(heroes[2..], hero => Assert.Contains(hero, (int[])[18, 4, 19, 12, 20]));
        Assert.Equal(5, heroes.Distinct().Count());
        var names = lobby.Seats(lobby.Global.AIPlayersTeamA).Concat(lobby.Seats(lobby.Global.AIPlayersTeamB))
            .Select(s => s.Nickname.ToString());
        Assert.Equal(5, names.Distinct().Count());
        Assert.Equal("-1", lobby.Seats(lobby.Global.AIPlayersTeamB)[0].UserId);
        // The preparation takes about five seconds. The count of active players then includes the
        // five bots.
        lobby.Run(5.1);
        Assert.Equal((GamePlayStatus.Game, 6), (lobby.Global.Status, lobby.Global.ActivePlayerCount));
    }

    /// <summary>Both teams must be complete even if fewer players than seats are expected.</summary>
    [Theory]
    [InlineData(MatchModeType.Practice, 1, 3)]
    [InlineData(MatchModeType.AIMatching, 3, 3)]
    [InlineData(MatchModeType.NoviceGuidance, 1, 1)]
    public void Bots_fill_all_empty_seats(MatchModeType mode, int playerCount, int size)
    {
        var config = content.NewConfig();
        config.MatchModeType = mode;
        config.PlayersCount = playerCount;
        config.TeamSize = size;
        config.IsFillAi = true;
        config.LobbyTime = 1;
        // The config takes the way through bytes here, so this also covers the settings that have
        // to survive being written and read.
        using var frame = content.NewMatch(config.ToByteArray()).FirstFrame();
        var input = new TickInput();
        input.Slots[0].Record = Player(0);
        // One second of lobby and about five of preparation end before tick 400. The input is
        // cleared after the first step, so the record is sent once.
        for (int tick = 0; tick < 400; tick++, input.Clear()) frame.Step(input, verified: true);
        int[] heroCounts = [0, 0];
        foreach (var hero in frame.With<PlayerData, CharacterData>())
            heroCounts[frame.Get<CharacterData>(hero).TeamID]++;
        // For example, AIMatching expects three players and gets one record, yet both teams must
        // have three heroes.
        Assert.Equal([size, size], heroCounts);
    }

    [Fact]
    public void Invalid_match_settings_are_rejected_before_the_match()
    {
        // This asset exists and is a prototype, but not of a hero. Checking that the id can be
        // found isn't enough to reject it.
        AssetRef<EntityPrototype> minion = new(AssetId.Of("map/soldier"));
        (Action<RuntimeConfig> Break, string Word)[] brokenSettings =
        [
            (c => c.Map = default, "map"), (c => c.Map = new(AssetId.Of("equipment/shop")), "map"),
            (c => c.ShopInfo = default, "shop"),
            (c => c.Recall = content.Heroes[0].Prototype, "recall"), (c => c.Lvlup = default, "level"),
            (c => (c.BotPrototypes, c.BotName) = ([], []), "no heroes"), (c => c.BotPrototypes[3] = minion, "hero 3"),
            (c => c.BotName = ["one"], "names"), (c => c.PlayersCount = 11, "players"),
            (c => c.MatchModeType = (MatchModeType)99, "no mode 99"),
        ];
        foreach (var (breakSetting, word) in brokenSettings)
        {
            // Each case starts from a new config, so that the message is about the one setting it
            // breaks.
            var config = content.NewConfig();
            breakSetting(config);
            var exception = Assert.Throws<InvalidDataException>(() => content.NewMatch(config.ToByteArray()));
            Assert.Contains(word, exception.Message);
            // The message has to fit on one line, even if it passes on the text of another
            // exception.
            Assert.DoesNotContain('\n', exception.Message);
        }
        // Bytes that aren't a config must lead to the same type of exception as a config with
        // wrong settings.
        Assert.Throws<InvalidDataException>(() => content.NewMatch([1, 2, 3]));
    }

    [Fact]
    public void Ladder_players_take_turns_and_get_one_of_their_heroes_if_they_dont_choose()
    {
        using var lobby = new Lobby(MatchModeType.LadderMatching, 6);
        for (int i = 0; i < 6; i++) lobby.Send(i, Player(i % 2));
        lobby.Run(1);
        var turns = new List<string>();
        // Joins the slots whose turn it is, so "13" means that players 1 and 3 choose at the same
        // time.
        void RecordTurn() =>
            turns.Add(string.Concat(Enumerable.Range(0, 6).Where(i => lobby.Frame.GetPlayerData(i)!.IsBanPick)));
        // A locked choice ends the player's turn if the match accepts it. The run is long enough
        // for the turn to pass on.
        void Choose(int slot, int hero) => lobby.Send(slot, Player(slot % 2, hero, isLocked: true)).Run(0.1);

        RecordTurn();
        Choose(5, 7);   // out of turn
        lobby.Send(2, Player(0, 7)).Run(0.1);   // out of turn, too: this doesn't reserve the hero
        lobby.Send(0, Player(0)).Run(0.1);   // a record without a hero doesn't end the turn
        lobby.Send(1, Player(1));   // nor does it end a turn that begins in this tick
        // The record of player 1 is still waiting, because nothing has run since it was sent. It
        // arrives in the very tick in which this choice begins the turn of player 1.
        Choose(0, 7);
        RecordTurn();
        // Player 1 is an opponent of player 0, so in this mode a hero can be taken only once in
        // the whole match. The refusal leaves the turn open for the next choice.
        Choose(1, 7);   // already taken
        Choose(1, 8);
        Choose(0, 8);                   // too late to change
        // Player 1 has finished, but the turn also belongs to player 3, so it lasts until its time
        // is up.
        lobby.Run(20);                  // player 3 doesn't choose
        RecordTurn();
        Choose(2, 9);
        Choose(4, 10);
        RecordTurn();
        Assert.Equal(["0", "13", "24", "5"], turns);
        // Slot 3 is left out because its hero is drawn. The -1 of slot 5 shows that its early
        // choice of hero 7 wasn't stored.
        Assert.Equal([7, 8, 9, 10, -1],
            new[] { 0, 1, 2, 4, 5 }.Select(slot => lobby.Frame.GetPlayerData(slot)!.HeroIndex));
        var idlePlayer = lobby.Frame.GetPlayerData(3)!;
        Assert.True(idlePlayer.Lock);
        Assert.Contains(idlePlayer.HeroIndex, Player(0).UnLockHero!);
        lobby.Send(3, Player(1)).Run(0.1);
        // A late, unlocked record changes nothing.
        Assert.Equal(idlePlayer.HeroIndex, lobby.Frame.GetPlayerData(3)!.HeroIndex);
        // Player 5 is the last to choose, so the selection ends at once.
        Choose(5, 11);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
    }

    [Fact]
    public void Ladder_player_who_owns_no_hero_doesnt_hold_up_the_match()
    {
        using var lobby = new Lobby(MatchModeType.LadderMatching, 2);
        // Nobody chooses, so both turns run until their time is up, for which 90 seconds are
        // enough. Player 0 has nothing to draw from and must still end up with a hero.
        lobby.Send(0, Player(0) with { UnLockHero = [] }).Send(1, Player(1)).Run(90);
        // Play may already have begun by now. The comparison relies on the order in which the
        // statuses are declared.
        Assert.True(lobby.Global.Status >= GamePlayStatus.Prepare);
        Assert.NotEqual(-1, lobby.Frame.GetPlayerData(0)!.HeroIndex);
    }

    [Fact]
    public void Team_mates_never_get_the_same_hero_even_if_they_choose_in_the_same_tick()
    {
        using var lobby = new Lobby(MatchModeType.CreateRoom, 4, c => c.LobbyTime = 3);
        int HeroOf(int slot) => lobby.Frame.GetPlayerData(slot)!.HeroIndex;
        // Players 0 and 1 are opponents and may both take hero 5. Player 2 is on the side of
        // player 0.
        lobby.Send(0, Player(0, 5)).Send(1, Player(1, 5)).Send(2, Player(0, 4)).Run(0.1);
        // The match drops the whole record, including the lock. Otherwise, player 2 couldn't
        // choose hero 4 next.
        lobby.Send(2, Player(0, 5, isLocked: true)).Run(0.1);
        Assert.Equal([5, 5, 4], [HeroOf(0), HeroOf(1), HeroOf(2)]);
        lobby.Send(2, Player(0, 4, isLocked: true)).Run(0.1);
        // Player 2 has locked hero 4 and can't change it any more. Player 0 can't take hero 4 in the same tick.
        lobby.Send(0, Player(0, 4)).Send(2, Player(0, 6)).Run(0.1);
        Assert.Equal([5, 5, 4], [HeroOf(0), HeroOf(1), HeroOf(2)]);
        // Player 3 joins team 0 without a choice. The four short runs and these three seconds
        // exceed the lobby time of 3, so the match draws a hero.
        lobby.Send(3, Player(0)).Run(3);
        int drawnHero = HeroOf(3);
        Assert.Contains(drawnHero, Player(0).UnLockHero!);   // drawn from the player's own heroes
        lobby.Send(3, Player(0, drawnHero == 7 ? 8 : 7, isLocked: true));
        // In one tick, player 3 tries to leave the drawn hero and player 2 tries to take it. Both
        // must fail, whichever record is handled first.
        lobby.Send(2, Player(0, drawnHero, isLocked: true)).Run(0.1);
        Assert.Equal((GamePlayStatus.Prepare, drawnHero, 4), (lobby.Global.Status, HeroOf(3), HeroOf(2)));
    }

    [Fact]
    public void Clone_mode_gives_a_team_the_hero_that_two_players_have_chosen()
    {
        using var lobby = new Lobby(MatchModeType.CreateRoom, 6, c => (c.IsClone, c.LobbyTime) = (true, 3));
        // The even slots choose 3, 5 and 3, so hero 3 wins in team 0. The odd slots choose 4,
        // nothing and 6. No hero has a majority there, so the test just requires that the team
        // agrees on one.
        int[] heroChoices = [3, 4, 5, -1, 3, 6];
        for (int i = 0; i < 6; i++) lobby.Send(i, Player(i % 2, heroChoices[i]));
        // Running a single tick at a time stops right after the heroes are locked, so the next
        // record is late by as little as possible.
        do lobby.Run(0.01); while (!lobby.Frame.GetPlayerData(0)!.Lock);
        lobby.Send(0, Player(0, 9, isLocked: true)).Run(0.1);       // a moment too late
        Assert.Equal([3, 3, 3], Enumerable.Range(0, 3).Select(i => lobby.Frame.GetPlayerData(i * 2)!.HeroIndex));
        Assert.Single(Enumerable.Range(0, 3).Select(i => lobby.Frame.GetPlayerData(i * 2 + 1)!.HeroIndex).Distinct());
    }

    [Fact]
    public void Tutorial_chooses_the_heroes_and_prepares_the_towers()
    {
        using var lobby = new Lobby(MatchModeType.NoviceGuidance, 2, c => (c.TeamSize, c.IsFillAi) = (1, true));
        // The lobby time is 30 seconds, but the tutorial doesn't wait for a choice and gets to the
        // preparation in less than half a second.
        lobby.Send(0, Player(0)).Run(0.4);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
        Assert.Equal((0, 18), (lobby.Frame.GetPlayerData(0)!.HeroIndex, lobby.BotHeroes.Single()));
        foreach (var tower in lobby.Frame.With<TowerData, CharacterData>())
        {
            ref var unit = ref lobby.Frame.Get<CharacterData>(tower);
            // The towers on the player's side have a thousand times the health of the others.
            Assert.Equal(unit.TeamID == 0 ? 1_000_000 : 1000, (int)unit.BaseStats.Health.MaxValue);
        }
    }

    /// <summary>A client can't end the selection for all players, because some may still be connecting.</summary>
    [Fact]
    public void Hero_selection_only_ends_early_when_all_players_have_locked_a_hero()
    {
        // Four of the six are bots, so the match expects two players.
        using var lobby = new Lobby(MatchModeType.CreateRoom, 6, c => c.AiPlayerCount = 4);
        lobby.Send(0, Player(0, 1, isLocked: true)).SendCommand(0, new StartImmediately()).Run(5);
        Assert.Equal(GamePlayStatus.Lobby, lobby.Global.Status);   // the other player is still connecting
        // Hero 1 is free for the second player, who is in the other team. Without a lock, the
        // choice doesn't end the selection.
        lobby.Send(1, Player(1, 1)).Run(5);
        Assert.Equal(GamePlayStatus.Lobby, lobby.Global.Status);
        lobby.Send(1, Player(1, 1, isLocked: true)).Run(0.01);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
    }

    [Theory, InlineData(false), InlineData(true)]
    public void Bot_gives_up_its_hero_for_a_team_mate_even_if_the_hero_was_locked(bool wasLocked)
    {
        using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi) = (5, true));
        // The bots choose and lock while the lobby runs, so the loop waits for a team mate in the
        // state that the case asks for.
        lobby.Send(0, Player(0)).Run(1);
        while (!GetTeamMates().Any(HasChosen)) lobby.Run(.1);
        int heroIndex = GetTeamMates().First(HasChosen).HeroIndex;
        // The player takes the hero without locking it, and the bot has to give way already.
        lobby.Send(0, Player(0, heroIndex)).Run(.1);
        Assert.Equal(heroIndex, lobby.Frame.GetPlayerData(0)!.HeroIndex);
        Assert.DoesNotContain(heroIndex, GetTeamMates().Select(bot => bot.HeroIndex));
        lobby.Send(0, Player(0, heroIndex, isLocked: true)).Run(.1);
        // The lock of the only player ends the selection. The five bots must then have heroes that
        // differ from each other and from the player's.
        Assert.Equal(6, lobby.BotHeroes.Append(heroIndex).Distinct().Count());

        // The seats are read from the frame again on each call, since the bots change them while
        // the lobby runs.
        RuntimePlayerData[] GetTeamMates() => lobby.Seats(lobby.Global.AIPlayersTeamA);
        bool HasChosen(RuntimePlayerData bot) => bot.HeroIndex >= 0 && bot.Lock == wasLocked;
    }

    [Fact]
    public void Hero_drawn_for_a_new_player_isnt_given_to_a_bot()
    {
        // The player owns a single hero in each pass and doesn't choose, so the draw has just one
        // possible result. Trying all four makes it unlikely that the bots avoid the hero by
        // chance.
        foreach (int ownedHero in (int[])[2, 6, 0, 3])   // heroes that the bots may draw
        {
            using var lobby = new Lobby(MatchModeType.Matching, 6, static config =>
            {
                config.AiPlayerCount = 5;
                config.IsFillAi = true;
                config.LobbyTime = 1;
            });
            lobby.Send(0, Player(0) with { UnLockHero = [ownedHero] }).Run(1.1);
            Assert.Equal((GamePlayStatus.Prepare, ownedHero),
                (lobby.Global.Status, lobby.Frame.GetPlayerData(0)!.HeroIndex));
            Assert.DoesNotContain(ownedHero, lobby.BotHeroes);
        }
    }

    [Theory]
    [InlineData(MatchModeType.AIMatching)]
    [InlineData(MatchModeType.CreateRoom)]
    [InlineData(MatchModeType.Solo)]
    [InlineData(MatchModeType.Practice)]
    [InlineData(MatchModeType.Matching)]
    [InlineData(MatchModeType.Qualifying)]
    public void Hero_selection_doesnt_wait_for_bots(MatchModeType mode)
    {
        // The lobby would last 30 seconds. One second is enough, because the only player has
        // locked a hero.
        using var lobby = new Lobby(mode, 6, c => (c.AiPlayerCount, c.IsFillAi) = (5, true));
        lobby.Send(0, Player(0, 6, isLocked: true)).Run(1);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
        var bots = lobby.Seats(lobby.Global.AIPlayersTeamA).Concat(lobby.Seats(lobby.Global.AIPlayersTeamB)).ToArray();
        Assert.Equal(6, bots.Select(bot => bot.HeroIndex).Append(6).Distinct().Count());
        // The other modes just have to give out different heroes. Hero 6 is missing from the first
        // list below because the player has it.
        if (mode != MatchModeType.AIMatching) return;
        // A new player gets bots with easy heroes.
        Assert.All(bots[..2], bot => Assert.Contains(bot.HeroIndex, (int[])[2, 0, 3]));
        Assert.All(bots[2..], bot => Assert.Contains(bot.HeroIndex, (int[])[18, 4, 19, 12, 20]));
    }

    [Fact]
    public void Play_only_starts_in_a_verified_tick()
    {
        using var lobby = new Lobby(MatchModeType.CreateRoom, 6, c => c.LobbyTime = 1);
        lobby.Send(0, Player(0, 1)).Run(1.1);
        // Six seconds are longer than the preparation, so the time is up, but a predicted tick may
        // still be undone. The match waits, and a single verified tick then starts play.
        lobby.Run(6, verified: false);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
        lobby.Run(0.01);
        Assert.Equal(GamePlayStatus.Game, lobby.Global.Status);
    }

    [Fact]
    public void Repeated_player_records_confirm_a_match_once_and_invalid_records_do_no_harm()
    {
        using var lobby = new Lobby(MatchModeType.Matching, 2);
        // Four records from the same slot count as one confirmation, and the third doesn't take it
        // back. The match still waits for the second player.
        foreach (bool isConfirmed in (bool[])[true, true, false, true])
            lobby.Send(0, Player(0) with { IsConfirmStartGame = isConfirmed }).Run(0.1);
        Assert.Equal((1, GamePlayStatus.ConfirmStartGame), (lobby.Global.ConfirmStartGameCount, lobby.Global.Status));
        int errors = Log.ErrorCount;
        // The team, the hero, the name and the list of owned heroes are all out of range. The
        // record still confirms the match, and 40 seconds are enough to get through the lobby and
        // the preparation.
        lobby.Send(1, Player(7, 999, isLocked: true) with
        {
            Nickname = new('x', 500), UserId = null, UnLockHero = [-5, 70_000]
        }).Run(40);
        Assert.Equal((errors, GamePlayStatus.Game), (Log.ErrorCount, lobby.Global.Status));
    }

    [Theory, Trait("Long", "")]
    [InlineData("matching")]
    [InlineData("ladder")]
    public void Predicted_lobby_ticks_that_are_undone_leave_no_trace(string name)
    {
        var (plan, players) = LobbyScript.Create(name, content, seed: 5);
        var setup = plan.CreateSetup(content);
        // The drill plays the same lobby as the reference but gets random inputs for its
        // predictions from this callback. The reference runs verified ticks only, so any
        // difference comes from a prediction that wasn't fully undone.
        using var drill = new RollbackDrill(setup, 6, 2,
            (random, slot) => RandomPlayer.CreateInput(random, slot, new()));
        using var reference = setup.FirstFrame();
        var input = new TickInput();
        for (int tick = 0; tick < 2600; tick++)
        {
            // A player joins in the tick that equals the slot number and then reacts to the
            // reference. The records are read before either frame steps, so both get the same
            // input. They are replaced in every tick, so the input needs no clearing.
            for (int slot = 0; slot < players.Length; slot++)
                input.Slots[slot].Record = tick == slot ? players[slot].Record : players[slot].NextRecord(reference);
            drill.RunTick(input);
            reference.Step(input, verified: true);
            // Comparing after every tick finds the first one that differs, and the message then
            // shows in what.
            Assert.True(drill.Frame.Checksum() == reference.Checksum(),
                $"tick {tick}: {drill.Frame.Difference(reference)}");
        }
        // Without this, a script that got stuck early would pass after comparing little more than
        // a waiting lobby.
        Assert.Equal(GamePlayStatus.Game, reference.Global.Status);
    }

    /// <summary>Despite delays, packet loss and a client that restarts, all clients must see the same lobby.</summary>
    [Theory]
    [InlineData("matching", "player 0 takes hero 2")]
    [InlineData("ladder", "it is the turn of player 5")]
    [InlineData("clone", "player 4 takes hero 3")]
    [InlineData("bots", "player 0 takes hero 2")]
    [InlineData("tutorial", "takes hero 18")]
    public void All_clients_see_the_same_lobby_on_a_bad_network(string name, string expectedLine)
    {
        var (plan, players) = LobbyScript.Create(name, content, seed: 5);
        var output = new StringWriter();
        // The match ends when play begins, or after 3600 ticks, which is a minute. The client
        // restarts at tick 240, in the middle of the lobby, and has to catch up with the others.
        var match = new ClientMatch(content, plan, players, seed: 5,
            new(Delay: 50, Jitter: 80, Loss: 5)) { EndStatus = GamePlayStatus.Game, RejoinTick = 240 };
        Assert.Equal(0, match.Run(ticks: 3600, output));
        // The script and the network use fixed seeds, so the test can expect an exact line. A
        // change to the order of random draws in the lobby can change the heroes named here.
        Assert.Contains(expectedLine, output.ToString());
        Assert.Contains("play begins", output.ToString());
    }
}
