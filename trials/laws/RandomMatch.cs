/*
 * Derives a whole match from one seed: the constructor draws the mode, the seats and the players'
 * times of joining and leaving, and Setup holds the match to run. CreateNextInput then fills one
 * TickInput per tick, letting the players who are present act. Prepare must be called while the
 * match runs, because it notes the tick in which play begins; until then IsOver applies the lobby
 * limit instead of the play limit. The order of draws from the shared Random is part of what a
 * seed means.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// A random match: any mode and heroes, levels and equipment from the start, players who join late, disconnect and
/// return, and bots. The same seed gives the same match.
/// </summary>
sealed class RandomMatch
{
    const int TicksPerSecond = MatchPlan.TickRate, MaxLobbyTicks = 150 * TicksPerSecond;
    const int MinPlaySeconds = 60, MaxPlaySeconds = 300, TicksUntilBot = TicksPerSecond;

    static readonly FpVec2 Middle = new(-11, 5);

    readonly Random random;
    readonly ProvokingPlayer?[] players = new ProvokingPlayer?[Frame.MaxPlayers];

    /// <summary>Ticks in which each player joins, disconnects and returns.</summary>
    readonly int[] joinTicks = new int[Frame.MaxPlayers], leaveTicks = new int[Frame.MaxPlayers],
        returnTicks = new int[Frame.MaxPlayers];

    /// <summary>
    /// Reused for each tick, so a returned input is only valid until the next call. A slot's Input
    /// that isn't rewritten carries over to the next tick.
    /// </summary>
    readonly TickInput input = new();
    readonly int maxPlayTicks;
    int playStartTick;

    public RandomMatch(Content content, int seed)
    {
        random = new(seed);
        var modes = Enum.GetValues<MatchModeType>();
        var mode = random.Next(2) == 0 ? MatchModeType.CreateRoom : modes[random.Next(modes.Length)];
        var modeRules = MatchMode.Of(mode);
        int teamSize = modeRules.TeamSize;
        int seats = 2 * teamSize;
        bool isAlone = modeRules.Seats == 1;
        bool isAgainstStrangers = modeRules.Opponents == Opponents.Strangers;
        int playerCount = seats;
        // With a team size of 5 there are 10 seats: a ladder match fills all of them, other modes
        // with several players draw 1 to 10, and AiPlayerCount takes the rest.
        if (isAlone) playerCount = 1;
        else if (mode != MatchModeType.LadderMatching) playerCount = random.Next(1, seats + 1);

        var config = content.NewConfig();
        config.Seed = seed;
        config.MatchModeType = mode;
        config.TeamSize = teamSize;
        config.PlayersCount = seats;
        config.AiPlayerCount = seats - playerCount;
        config.IsFillAi = true;
        config.LobbyTime = 2;
        config.Playground = mode == MatchModeType.Practice;
        config.GameNetMode = isAlone ? GameNetMode.Local : GameNetMode.Multiplayer;
        config.TotalField = random.Next(5);
        config.MatchLevel = random.Next(5);
        Setup = content.NewMatch(config);
        maxPlayTicks = random.Next(MinPlaySeconds, MaxPlaySeconds) * TicksPerSecond;

        for (int slot = 0; slot < playerCount; slot++)
        {
            int hero = random.Next(content.Heroes.Length);
            var player = new RuntimePlayer
            {
                TeamID = slot % 2, Nickname = $"player {slot}", UserId = $"{slot + 1:x24}", IsConfirmStartGame = true,
                UnLockHero = [.. Enumerable.Range(0, content.Heroes.Length)],
                MaxHealth = random.Next(400), PhysicalDamage = random.Next(30), MagicResistance = random.Next(40),
                CDReduction = random.Next(3), Speed = random.Next(20),
            };
            // Each player gets a Random of their own, so the number of draws by one doesn't shift
            // the choices of the others.
            players[slot] = new(new(random.Next()), slot, ProvokingPlayer.WithHero(player, config, hero));
            // Against strangers, all players must confirm, so nobody joins late.
            bool joinsAtOnce = isAgainstStrangers || isAlone || random.Next(8) > 0;
            // Tick 2 is the earliest, because tick 1 carries the initial record.
            joinTicks[slot] = joinsAtOnce ? 2 : random.Next(2, 60 * TicksPerSecond);
            // Half of the maximum is still out of reach, but leaves room to add TicksUntilBot
            // without an overflow.
            if (isAlone) leaveTicks[slot] = int.MaxValue / 2;
            else PlanAbsence(slot, joinTicks[slot]);
        }
    }

    public MatchSetup Setup { get; }

    void PlanAbsence(int slot, int startTick)
    {
        leaveTicks[slot] = startTick + random.Next(10, 400) * TicksPerSecond;
        returnTicks[slot] = leaveTicks[slot] + random.Next(1, 40) * TicksPerSecond;
    }

    public bool IsOver(Frame frame) =>
        frame.Global.Status == GamePlayStatus.Finished || playStartTick == 0 && frame.Tick > MaxLobbyTicks
            || playStartTick > 0 && frame.Tick - playStartTick > maxPlayTicks;

    /// <summary>Returns the players' input for the next tick.</summary>
    public TickInput CreateNextInput(Frame frame)
    {
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            ref var tick = ref input.Slots[slot];
            int nextTick = frame.Tick + 1;
            // Play sets a command only sometimes, so without this the one from an earlier tick
            // would be sent again.
            tick.Command = null;
            tick.Record = nextTick == 1 ? players[slot]?.InitialRecord : null;
            // After a connection is lost, the last input continues for a moment. Then a bot takes over.
            bool isAway = nextTick >= leaveTicks[slot];
            bool isAbsent = players[slot] == null || nextTick < joinTicks[slot]
                || nextTick >= leaveTicks[slot] + TicksUntilBot;
            tick.Flags = isAbsent ? SlotTick.NotPresent : (byte)0;
            if (players[slot] is not { } player || nextTick < joinTicks[slot]) continue;
            // Planning the next absence moves leaveTicks at least 10 s ahead. Without that, the
            // following ticks would still count as away.
            if (isAway && nextTick >= returnTicks[slot]) PlanAbsence(slot, nextTick);
            else if (isAway) continue;
            if (nextTick == joinTicks[slot]) tick.Record = player.Record;
            else player.Play(frame, ref tick);
        }
        return input;
    }

    /// <summary>
    /// When play begins, gives all heroes levels and equipment, and usually moves them close to each other.
    /// </summary>
    /// <returns>whether play has just begun, so that the match was changed</returns>
    public bool Prepare(Frame frame)
    {
        if (playStartTick > 0 || frame.Global.Status != GamePlayStatus.Game) return false;
        playStartTick = frame.Tick;
        int level = random.Next(CharacterData.MaxLevel + 1);
        int pieces = random.Next(Inventory.MAX_ITEMS + 1);
        bool areClose = random.Next(4) > 0;
        // Sometimes the heroes meet at a team's fountain, which damages enemies.
        var meetingPoint = random.Next(8) == 0 ? frame.LanePaths.GetHeroSpawnPoint(random.Next(2), 0) : Middle;
        foreach (var hero in frame.With<PlayerData, CharacterData>())
        {
            ref var unit = ref frame.Get<CharacterData>(hero);
            // The XP is looked up again in each pass because it depends on the current level. The
            // coins, 1000 per pass, are given before the purchases below; at level 0 there are
            // none.
            for (int i = 0; i < level; i++) unit.AddXPAndCoin(frame, hero, unit.GetLevelXP(unit.Level + 1), 1000);
            var shop = frame.Assets.Find(frame.Config.ShopInfo)!.ShopInfos;
            for (int i = 0; i < pieces; i++)
            {
                int piece = frame.Assets.Find(shop[random.Next(shop.Count)])!.Index;
                InventorySystem.PurchaseOrSell(frame, frame.Get<PlayerData>(hero).Player, true, false, piece, -1);
            }
            if (!areClose) continue;
            // Puts the teams 8 units apart: around Middle, team 0 goes to x = -15 and the other to
            // x = -7, with y from 2 to 8. Nearest then moves a point that lies off the walkable
            // area onto it.
            var offset = new FpVec2(unit.TeamID == 0 ? -4 : 4, random.Next(-3, 4));
            frame.Get<Transform2D>(hero).Position = frame.Navigation.Nearest(meetingPoint + offset);
        }
        // A RewindableMatch needs DiscardHistory after this, since a replay from an older snapshot
        // wouldn't repeat these changes.
        return true;
    }
}
