using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests.Match;

/// <summary>The way from the first record to the first step, in each mode.</summary>
public class LobbyTests
{
    static readonly Content content = Shipped.Content;

    sealed class Lobby : IDisposable
    {
        readonly TickInput input = new();
        public readonly Frame Frame;

        public Lobby(MatchModeType mode, int players, Action<RuntimeConfig>? set = null)
        {
            var config = content.NewConfig();
            config.MatchModeType = mode;
            config.PlayersCount = players;
            config.TeamSize = 3;
            config.LobbyTime = 30;
            config.Seed = 11;
            set?.Invoke(config);
            Frame = new MatchSetup(new MatchRules(), content.Assets, config, 6, 11).FirstFrame();
        }

        public ref Globals Global => ref Frame.Global;

        public Lobby Send(int slot, RuntimePlayer player)
        {
            input.Slots[slot].Record = player;
            return this;
        }

        public Lobby Say(int slot, IWire command)
        {
            input.Slots[slot].Command = command;
            return this;
        }

        public Lobby Run(double seconds, bool verified = true)
        {
            for (int i = 0; i < Math.Max(1, Math.Round(seconds * 60)); i++)
            {
                Frame.Step(input, verified);
                input.Clear();
            }
            return this;
        }

        public int[] BotHeroes => [.. Seats(Global.AIPlayersTeamA).Concat(Seats(Global.AIPlayersTeamB)).Select(s => s.HeroIndex)];

        public RuntimePlayerData[] Seats(ListOf<RuntimePlayerData> list)
        {
            var seats = new List<RuntimePlayerData>();
            foreach (var seat in Frame.Open(list)) seats.Add(seat);
            return [.. seats];
        }

        public void Dispose() => Frame.Dispose();
    }

    static RuntimePlayer Player(int team, int hero = -1, bool isLocked = false) => new()
    {
        TeamID = team, HeroIndex = hero, Lock = isLocked, IsConfirmStartGame = true, UserId = "cat", Nickname = "Cat", UnLockHero = [1, 2, 3, 4, 5, 6],
        HeroPrototype = (uint)hero < content.Heroes.Length ? content.Heroes[hero].Prototype : default,
    };

    [Theory, InlineData(29.9, GamePlayStatus.Lobby), InlineData(30.1, GamePlayStatus.ConfirmStartGame)]
    public void Who_is_ready_too_late_begins_no_match_that_others_have_left(double after, GamePlayStatus then)
    {
        using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi) = (5, true));
        lobby.Run(after).Send(0, Player(0)).Run(.1);
        Assert.Equal(then, lobby.Global.Status);
    }

    [Fact]
    public void Who_says_no_ends_the_wait_of_all_and_it_is_his_doing_alone()
    {
        using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi) = (2, true));
        var undecided = Player(1) with { IsConfirmStartGame = false };
        SurrenderCommand no = new() { IsRefuse = true };
        lobby.Send(0, Player(0)).Send(1, undecided).Send(2, undecided).Send(3, undecided).Run(1).Say(0, no).Run(.1);
        Assert.True(lobby.Global.GameTime < 2);                                         // he has said yes before
        lobby.Say(1, no).Say(3, no).Run(0);                                             // two at the same moment
        Assert.True(lobby.Global.GameTime >= lobby.Frame.Config.ConfirmTime);
        lobby.Say(2, no).Run(.1);
        foreach (int late in (int[])[1, 2, 3]) lobby.Send(late, Player(1));
        lobby.Run(.1);
        Assert.Equal(GamePlayStatus.ConfirmStartGame, lobby.Global.Status);
        Assert.Equal([1, 3], Enumerable.Range(0, 4).Where(slot => LobbySystem.HasCalledOff(lobby.Frame, slot)));
    }

    [Fact]
    public void A_newcomer_meets_easy_bots_with_names_of_their_own()
    {
        using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi) = (5, true));
        lobby.Run(2);
        Assert.Equal(GamePlayStatus.ConfirmStartGame, lobby.Global.Status);
        lobby.Send(0, Player(0, hero: 2)).Run(1);
        Assert.Equal((GamePlayStatus.Lobby, 5), (lobby.Global.Status, lobby.BotHeroes.Length));
        lobby.Run(28.9);
        Assert.Equal(GamePlayStatus.Lobby, lobby.Global.Status);
        lobby.Run(0.2);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);

        var heroes = lobby.BotHeroes;
        Assert.All(heroes[..2], hero => Assert.Contains(hero, (int[])[6, 0, 3]));        // his own is taken
        Assert.All(heroes[2..], hero => Assert.Contains(hero, (int[])[18, 4, 19, 12, 20]));
        Assert.Equal(5, heroes.Distinct().Count());
        var names = lobby.Seats(lobby.Global.AIPlayersTeamA).Concat(lobby.Seats(lobby.Global.AIPlayersTeamB)).Select(s => s.Nickname.ToString());
        Assert.Equal(5, names.Distinct().Count());
        Assert.Equal("-1", lobby.Seats(lobby.Global.AIPlayersTeamB)[0].UserId);
        lobby.Run(5.1);
        Assert.Equal((GamePlayStatus.Game, 6), (lobby.Global.Status, lobby.Global.ActivePlayerCount));
    }

    /// <summary>The number of people who may come isn't the number of heroes.</summary>
    [Theory]
    [InlineData(MatchModeType.Practice, 1, 3)]
    [InlineData(MatchModeType.AIMatching, 3, 3)]
    [InlineData(MatchModeType.NoviceGuidance, 1, 1)]
    public void Bots_take_all_seats_that_are_left(MatchModeType mode, int people, int size)
    {
        var config = content.NewConfig();
        config.MatchModeType = mode;
        config.PlayersCount = people;
        config.TeamSize = size;
        config.IsFillAi = true;
        config.LobbyTime = 1;
        using var frame = content.NewMatch(config.ToByteArray()).FirstFrame();
        var input = new TickInput();
        input.Slots[0].Record = Player(0);
        for (int tick = 0; tick < 400; tick++, input.Clear()) frame.Step(input, verified: true);
        int[] heroes = [0, 0];
        foreach (var hero in frame.With<PlayerData, CharacterData>()) heroes[frame.Get<CharacterData>(hero).TeamID]++;
        Assert.Equal([size, size], heroes);
    }

    [Fact]
    public void Settings_that_nobody_could_play_with_are_refused_before_the_match()
    {
        AssetRef<EntityPrototype> mouse = new(AssetId.Of("map/soldier"));
        (Action<RuntimeConfig> Break, string Word)[] faults =
        [
            (c => c.Map = default, "map"), (c => c.Map = new(AssetId.Of("equipment/shop")), "map"), (c => c.ShopInfo = default, "shop"),
            (c => c.Recall = content.Heroes[0].Prototype, "recall"), (c => c.Lvlup = default, "level"),
            (c => (c.BotPrototypes, c.BotName) = ([], []), "no heroes"), (c => c.BotPrototypes[3] = mouse, "hero 3"),
            (c => c.BotName = ["one"], "names"), (c => c.PlayersCount = 11, "players"), (c => c.MatchModeType = (MatchModeType)99, "no mode 99"),
        ];
        foreach (var (spoil, word) in faults)
        {
            var config = content.NewConfig();
            spoil(config);
            string said = Assert.Throws<InvalidDataException>(() => content.NewMatch(config.ToByteArray())).Message;
            Assert.Contains(word, said);
            Assert.DoesNotContain('\n', said);
        }
        Assert.Throws<InvalidDataException>(() => content.NewMatch([1, 2, 3]));
    }

    [Fact]
    public void Ladder_players_choose_in_turns_and_who_is_silent_gets_a_hero_of_his()
    {
        using var lobby = new Lobby(MatchModeType.LadderMatching, 6);
        for (int i = 0; i < 6; i++) lobby.Send(i, Player(i % 2));
        lobby.Run(1);
        var turns = new List<string>();
        void Note() => turns.Add(string.Concat(Enumerable.Range(0, 6).Where(i => lobby.Frame.GetPlayerData(i)!.IsBanPick)));
        void Choose(int slot, int hero) => lobby.Send(slot, Player(slot % 2, hero, isLocked: true)).Run(0.1);

        Note();
        Choose(5, 7);                   // not his turn
        lobby.Send(2, Player(0, 7)).Run(0.1);       // nor can he keep him from his friend
        lobby.Send(0, Player(0)).Run(0.1);      // says nothing of turns, and keeps his
        lobby.Send(1, Player(1));       // and so does he whose turn begins at that moment
        Choose(0, 7);
        Note();
        Choose(1, 7);                   // gone
        Choose(1, 8);
        Choose(0, 8);                   // too late for another one
        lobby.Run(20);                  // player 3 says nothing
        Note();
        Choose(2, 9);
        Choose(4, 10);
        Note();
        Assert.Equal(["0", "13", "24", "5"], turns);
        Assert.Equal([7, 8, 9, 10, -1], new[] { 0, 1, 2, 4, 5 }.Select(slot => lobby.Frame.GetPlayerData(slot)!.HeroIndex));
        var silent = lobby.Frame.GetPlayerData(3)!;
        Assert.True(silent.Lock);
        Assert.Contains(silent.HeroIndex, Player(0).UnLockHero!);
        lobby.Send(3, Player(1)).Run(0.1);
        Assert.Equal(silent.HeroIndex, lobby.Frame.GetPlayerData(3)!.HeroIndex);      // a late, unlocked record changes nothing
        Choose(5, 11);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
    }

    [Fact]
    public void A_silent_ladder_player_without_a_free_hero_holds_nobody_up()
    {
        using var lobby = new Lobby(MatchModeType.LadderMatching, 2);
        lobby.Send(0, Player(0) with { UnLockHero = [] }).Send(1, Player(1)).Run(90);
        Assert.True(lobby.Global.Status >= GamePlayStatus.Prepare);
        Assert.NotEqual(-1, lobby.Frame.GetPlayerData(0)!.HeroIndex);
    }

    [Fact]
    public void Friends_never_play_the_same_hero_however_their_words_cross()
    {
        using var lobby = new Lobby(MatchModeType.CreateRoom, 4, c => c.LobbyTime = 3);
        int HeroOf(int slot) => lobby.Frame.GetPlayerData(slot)!.HeroIndex;
        lobby.Send(0, Player(0, 5)).Send(1, Player(1, 5)).Send(2, Player(0, 4)).Run(0.1);
        lobby.Send(2, Player(0, 5, isLocked: true)).Run(0.1);
        Assert.Equal([5, 5, 4], [HeroOf(0), HeroOf(1), HeroOf(2)]);
        lobby.Send(2, Player(0, 4, isLocked: true)).Run(0.1);
        lobby.Send(0, Player(0, 4)).Send(2, Player(0, 6)).Run(0.1);      // at the same moment, and too late: he keeps his, and nobody else gets it
        Assert.Equal([5, 5, 4], [HeroOf(0), HeroOf(1), HeroOf(2)]);
        lobby.Send(3, Player(0)).Run(3);
        int drawn = HeroOf(3);
        Assert.Contains(drawn, Player(0).UnLockHero!);             // chance gives him one of his own
        lobby.Send(3, Player(0, drawn == 7 ? 8 : 7, isLocked: true)).Send(2, Player(0, drawn, isLocked: true)).Run(0.1);
        Assert.Equal((GamePlayStatus.Prepare, drawn, 4), (lobby.Global.Status, HeroOf(3), HeroOf(2)));
    }

    [Fact]
    public void In_clone_mode_a_team_plays_the_hero_whom_two_have_chosen()
    {
        using var lobby = new Lobby(MatchModeType.CreateRoom, 6, c => (c.IsClone, c.LobbyTime) = (true, 3));
        int[] chosen = [3, 4, 5, -1, 3, 6];
        for (int i = 0; i < 6; i++) lobby.Send(i, Player(i % 2, chosen[i]));
        do lobby.Run(0.01); while (!lobby.Frame.GetPlayerData(0)!.Lock);
        lobby.Send(0, Player(0, 9, isLocked: true)).Run(0.1);       // a moment too late
        Assert.Equal([3, 3, 3], Enumerable.Range(0, 3).Select(i => lobby.Frame.GetPlayerData(i * 2)!.HeroIndex));
        Assert.Single(Enumerable.Range(0, 3).Select(i => lobby.Frame.GetPlayerData(i * 2 + 1)!.HeroIndex).Distinct());
    }

    [Fact]
    public void The_tutorial_sets_itself_up()
    {
        using var lobby = new Lobby(MatchModeType.NoviceGuidance, 2, c => (c.TeamSize, c.IsFillAi) = (1, true));
        lobby.Send(0, Player(0)).Run(0.4);
        Assert.Equal((GamePlayStatus.Prepare, 0, 18), (lobby.Global.Status, lobby.Frame.GetPlayerData(0)!.HeroIndex, lobby.BotHeroes.Single()));
        foreach (var tower in lobby.Frame.With<TowerData, CharacterData>())
        {
            ref var unit = ref lobby.Frame.Get<CharacterData>(tower);
            Assert.Equal(unit.TeamID == 0 ? 1_000_000 : 1000, (int)unit.BaseStats.Health.MaxValue);
        }
    }

    /// <summary>Whatever a client says: one may have lost the others from sight, or want to play at once.</summary>
    [Fact]
    public void The_choice_ends_early_only_when_all_people_are_sure()
    {
        using var lobby = new Lobby(MatchModeType.CreateRoom, 6, c => c.AiPlayerCount = 4);
        lobby.Send(0, Player(0, 1, isLocked: true)).Say(0, new StartImmediately()).Run(5);
        Assert.Equal(GamePlayStatus.Lobby, lobby.Global.Status);                        // the other one is still on his way
        lobby.Send(1, Player(1, 1)).Run(5);
        Assert.Equal(GamePlayStatus.Lobby, lobby.Global.Status);
        lobby.Send(1, Player(1, 1, isLocked: true)).Run(0.01);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
    }

    [Theory, InlineData(false), InlineData(true)]
    public void A_bot_leaves_its_hero_to_a_friend_who_wants_him_also_when_it_was_sure(bool isSure)
    {
        using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi) = (5, true));
        lobby.Send(0, Player(0)).Run(1);
        while (!Friends().Any(HasChosen)) lobby.Run(.1);
        int wanted = Friends().First(HasChosen).HeroIndex;
        lobby.Send(0, Player(0, wanted)).Run(.1);
        Assert.Equal(wanted, lobby.Frame.GetPlayerData(0)!.HeroIndex);
        Assert.DoesNotContain(wanted, Friends().Select(bot => bot.HeroIndex));
        lobby.Send(0, Player(0, wanted, isLocked: true)).Run(.1);
        Assert.Equal(6, lobby.BotHeroes.Append(wanted).Distinct().Count());

        RuntimePlayerData[] Friends() => lobby.Seats(lobby.Global.AIPlayersTeamA);
        bool HasChosen(RuntimePlayerData bot) => bot.HeroIndex >= 0 && bot.Lock == isSure;
    }

    [Fact]
    public void Nobody_else_gets_the_hero_whom_chance_gives_to_a_silent_newcomer()
    {
        foreach (int own in (int[])[2, 6, 0, 3])            // whom his bots may have
        {
            using var lobby = new Lobby(MatchModeType.Matching, 6, c => (c.AiPlayerCount, c.IsFillAi, c.LobbyTime) = (5, true, 1));
            lobby.Send(0, Player(0) with { UnLockHero = [own] }).Run(1.1);
            Assert.Equal((GamePlayStatus.Prepare, own), (lobby.Global.Status, lobby.Frame.GetPlayerData(0)!.HeroIndex));
            Assert.DoesNotContain(own, lobby.BotHeroes);
        }
    }

    [Theory]
    [InlineData(MatchModeType.AIMatching)]
    [InlineData(MatchModeType.CreateRoom)]
    [InlineData(MatchModeType.Solo)]
    [InlineData(MatchModeType.Practice)]
    [InlineData(MatchModeType.Matching)]
    [InlineData(MatchModeType.Qualifying)]
    public void Nobody_waits_for_bots(MatchModeType mode)
    {
        using var lobby = new Lobby(mode, 6, c => (c.AiPlayerCount, c.IsFillAi) = (5, true));
        lobby.Send(0, Player(0, 6, isLocked: true)).Run(1);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
        var bots = lobby.Seats(lobby.Global.AIPlayersTeamA).Concat(lobby.Seats(lobby.Global.AIPlayersTeamB)).ToArray();
        Assert.Equal(6, bots.Select(bot => bot.HeroIndex).Append(6).Distinct().Count());
        if (mode != MatchModeType.AIMatching) return;
        Assert.All(bots[..2], bot => Assert.Contains(bot.HeroIndex, (int[])[2, 0, 3]));         // a newcomer's are easy ones, as ever
        Assert.All(bots[2..], bot => Assert.Contains(bot.HeroIndex, (int[])[18, 4, 19, 12, 20]));
    }

    [Fact]
    public void Only_a_verified_tick_starts_play()
    {
        using var lobby = new Lobby(MatchModeType.CreateRoom, 6, c => c.LobbyTime = 1);
        lobby.Send(0, Player(0, 1)).Run(1.1);
        lobby.Run(6, verified: false);
        Assert.Equal(GamePlayStatus.Prepare, lobby.Global.Status);
        lobby.Run(0.01);
        Assert.Equal(GamePlayStatus.Game, lobby.Global.Status);
    }

    [Fact]
    public void Records_sent_again_confirm_once_and_broken_ones_harm_nobody()
    {
        using var lobby = new Lobby(MatchModeType.Matching, 2);
        foreach (bool says in (bool[])[true, true, false, true]) lobby.Send(0, Player(0) with { IsConfirmStartGame = says }).Run(0.1);
        Assert.Equal((1, GamePlayStatus.ConfirmStartGame), (lobby.Global.ConfirmStartGameCount, lobby.Global.Status));
        int errors = Log.Errors;
        lobby.Send(1, Player(7, 999, isLocked: true) with { Nickname = new('x', 500), UserId = null, UnLockHero = [-5, 70_000] }).Run(40);
        Assert.Equal((errors, GamePlayStatus.Game), (Log.Errors, lobby.Global.Status));
    }
    [Theory, Trait("Long", "")]
    [InlineData("matching")]
    [InlineData("ladder")]
    public void Guesses_that_are_taken_back_leave_no_trace(string name)
    {
        var (plan, people) = LobbyScript.Make(name, content, seed: 5);
        var setup = plan.Setup(content);
        using var drill = new Drill(setup, 6, 2, (random, slot) => RandomPlayer.Anything(random, slot, new()));
        using var straight = setup.FirstFrame();
        var input = new TickInput();
        for (int tick = 0; tick < 2600; tick++)
        {
            for (int slot = 0; slot < people.Length; slot++)
                input.Slots[slot].Record = tick == slot ? people[slot].Record : people[slot].NextRecord(straight);
            drill.RunTick(input);
            straight.Step(input, verified: true);
            Assert.True(drill.Frame.Checksum() == straight.Checksum(), $"tick {tick}: {drill.Frame.Difference(straight)}");
        }
        Assert.Equal(GamePlayStatus.Game, straight.Global.Status);
    }

    /// <summary>Delays, losses, and one who starts his game anew in the middle: nobody may see another lobby.</summary>
    [Theory]
    [InlineData("matching", "player 0 takes hero 2")]
    [InlineData("ladder", "it is up to player 5")]
    [InlineData("clone", "player 4 takes hero 3")]
    [InlineData("bots", "player 0 takes hero 2")]
    [InlineData("tutorial", "takes hero 18")]
    public void All_clients_live_through_the_same_lobby(string name, string line)
    {
        var (plan, people) = LobbyScript.Make(name, content, seed: 5);
        var told = new StringWriter();
        var match = new ClientMatch(content, plan, people, seed: 5, new(Delay: 50, Jitter: 80, Loss: 5)) { End = GamePlayStatus.Game, RejoinAt = 240 };
        Assert.Equal(0, match.Run(ticks: 3600, told));
        Assert.Contains(line, told.ToString());
        Assert.Contains("play begins", told.ToString());
    }
}
