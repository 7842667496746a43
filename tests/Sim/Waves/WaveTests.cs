/*
 * Runs the real map in a LocalSession and checks when, where and how strong minions and neutral
 * creatures appear. The tests advance the session tick by tick, look at the verified frame after
 * each tick and note new entities, because the frame only shows the present. The expectations are
 * then checked against these notes. The last test needs only a bare Arena with a spawner of its
 * own.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Waves;

/// <summary>The game's map with nobody on it but minions and neutral creatures.</summary>
public sealed class WaveTests
{
    /// <summary>
    /// What a minion was like in the tick in which it was first seen.
    /// </summary>
    readonly record struct MinionSpawn(int Second, int Team, LaneType Lane, MinionType Type, Fp Health);

    [Fact]
    public void Minions_alone_can_finish_a_match()
    {
        var content = GameContent.Content;
        var config = content.NewConfig();
        (config.MatchModeType, config.LobbyTime) = (MatchModeType.CreateRoom, 0);
        // The counter belongs to the whole process, so only its change during this match matters.
        int errors = Log.ErrorCount;
        using var session = new LocalSession(new(new MatchRules(), content.Assets, config, PlayerCount: 1, Seed: 1), 0);
        var frame = session.Verified;
        while (frame.Global.Status != GamePlayStatus.Game) session.RunTick();

        // Make the palaces last until the winner's super minions come.
        foreach (var entity in frame.With<CharacterData>())
        {
            ref var unit = ref frame.Get<CharacterData>(entity);
            if (unit.Type == UnitType.Base) unit.BaseStats.Health.MaxValue = unit.BaseStats.Health.Value = 28_000;
        }

        var minionSpawns = new List<MinionSpawn>();
        var seenMinions = new HashSet<EntityRef>();
        // Creatures are listed in order of appearance. GroupBy keeps this order within each nest,
        // so comparing a group with its sorted copy shows that health never falls.
        var creatures = new List<(FpVec2 Nest, Fp Health)>();
        // The time limit ends a match that nobody wins; the check for Finished below then fails.
        while (frame.Global.Status == GamePlayStatus.Game && frame.Global.GameTime < 1200)
        {
            session.RunTick();
            foreach (var entity in frame.With<MinionAI>())
            {
                // Add returns false for a minion that is already known, so each one is noted once,
                // before growth or damage could blur the picture.
                if (!seenMinions.Add(entity)) continue;
                ref var minion = ref frame.Get<CharacterData>(entity);
                minionSpawns.Add(new((int)frame.Global.GameTime, minion.TeamID, frame.Get<MinionAI>(entity).LaneType,
                    minion.MinionType, minion.BaseStats.Health.MaxValue));
            }
            foreach (var entity in frame.With<Transform2D, CharacterData>())
            {
                if (frame.Get<CharacterData>(entity) is not { Type: UnitType.NPC } creature) continue;
                creatures.Add((frame.Get<Transform2D>(entity).Position, creature.BaseStats.Health.MaxValue));
                // Removing the creature makes room for the next, stronger one. The loop ends here
                // because the frame has just changed under it; other creatures get their turn in
                // the next ticks.
                frame.Destroy(entity);
                break;
            }
            // Each team starts with two towers, so fewer than two means that one has fallen. This
            // is checked after every tick, not only at the end.
            bool HasLostTower(int team) => (team == 0 ? frame.Global.TowersTeam0 : frame.Global.TowersTeam1) < 2;
            foreach (var fruit in frame.With<Fruit>()) Assert.False(HasLostTower(frame.Get<Fruit>(fruit).TeamID));
        }
        Assert.Equal(errors, Log.ErrorCount);
        Assert.Equal(GamePlayStatus.Finished, frame.Global.Status);

        // Two soldiers and a mage every half minute, from the sixth second on.
        var firstSpawns = minionSpawns.Where(spawn => spawn is { Team: 0, Lane: LaneType.Up, Second: < 40 }).ToArray();
        Assert.Equal([(6, MinionType.Soldier), (6, MinionType.Soldier), (7, MinionType.Mage)],
            firstSpawns.Take(3).Select(b => (b.Second, b.Type)));
        // The fourth minion opens the next wave: 6 + 30 = 36.
        Assert.Equal(36, firstSpawns[3].Second);

        // Tanks come from the fourth minute on, on alternating lanes.
        var tanks = minionSpawns.Where(spawn => spawn is { Team: 0, Type: MinionType.Tank, Second: < 480 }).ToArray();
        // Waves are 30 seconds apart, so the first one after 240 seconds has to fall into this
        // span.
        Assert.InRange(tanks[0].Second, 240, 275);
        // Zip pairs each tank with the one after it, so every two neighbours are compared.
        Assert.All(tanks.Zip(tanks.Skip(1)), pair => Assert.NotEqual(pair.First.Lane, pair.Second.Lane));

        // Takes the first soldier from that second on, since waves don't start at exactly these
        // times: the one for 240 comes with the wave at about 246.
        Fp HealthAt(int second) =>
            minionSpawns.First(spawn => spawn.Type == MinionType.Soldier && spawn.Second >= second).Health;
        Assert.Equal([1200, 1800, 2900], [HealthAt(200), HealthAt(240), HealthAt(540)]);

        // Neutral creatures get stronger, as the heroes that kill them do.
        foreach (var health in creatures.GroupBy(static creature => creature.Nest, static creature => creature.Health))
            Assert.Equal(health.Order(), health);
        Assert.True(creatures.Count(static creature => creature.Health >= 16_000) > 2);

        // The loser has no towers left. Super soldiers may only come for the other team.
        int winner = frame.Global.TowersTeam0 > 0 ? 0 : 1;
        Assert.Contains(minionSpawns, spawn => spawn.Type == MinionType.SuperSoldier);
        Assert.All(minionSpawns.Where(spawn => spawn.Type == MinionType.SuperSoldier),
            spawn => Assert.Equal(winner, spawn.Team));
    }

    [Theory]
    [InlineData(LaneType.Up)]
    [InlineData(LaneType.Down)]
    public void Minions_and_paths_use_the_only_lane_of_a_mode_with_one_lane(LaneType lane)
    {
        var content = GameContent.Content;
        var config = content.NewConfig();
        (config.MatchModeType, config.LobbyTime) = (MatchModeType.CreateRoom, 0);
        // Only the lanes are replaced; the rest of the mode stays as configured.
        config.Mode = config.Mode with { Lanes = [lane] };
        using var session = new LocalSession(new(new MatchRules(), content.Assets, config, PlayerCount: 1, Seed: 1), 0);
        var frame = session.Verified;
        while (frame.Global.Status != GamePlayStatus.Game || frame.Global.GameTime < 10) session.RunTick();

        var minions = new List<LaneType>();
        // The first wave comes in the sixth second, so after 10 seconds there are minions to look
        // at.
        foreach (var entity in frame.With<MinionAI>()) minions.Add(frame.Get<MinionAI>(entity).LaneType);
        Assert.NotEmpty(minions);
        Assert.All(minions, minionLane => Assert.Equal(lane, minionLane));

        // Start and goal lie beyond the towers, where the other lane would be shorter.
        int seat = lane == LaneType.Up ? 1 : 0;
        var lanes = frame.LanePaths;
        FpVec2 position = lanes.GetHeroSpawnPoint(0, seat), goal = lanes.GetHeroSpawnPoint(1, seat);
        FpVec2 firstTower = lanes.GetTowerPoint(0, 1), lastTower = lanes.GetTowerPoint(1, 1);
        // The limit of 30 corners keeps a path that never arrives from looping endlessly; the
        // comparison with the goal then fails.
        for (int corners = 0; corners < 30 && position != goal; corners++)
        {
            position = frame.Navigation.NextCorner(position, goal);
            // Only corners between the two towers matter. They must be level with the tower or on
            // the lane's side of it, above for Up and below for Down: the > is evaluated before
            // the ==.
            if (position.X > firstTower.X && position.X < lastTower.X)
                Assert.True(position.Y == firstTower.Y || position.Y > firstTower.Y == (lane == LaneType.Up),
                    $"the path leads past {position}");
        }
        Assert.Equal(goal, position);
    }

    /// <summary>Practice mode can switch off minions, but not neutral creatures.</summary>
    [Theory, InlineData(true), InlineData(false)]
    public void Neutral_creature_respawns_some_time_after_its_death(bool hasMinions)
    {
        var content = GameContent.Content;
        var config = content.NewConfig();
        config.MatchModeType = MatchModeType.CreateRoom;
        config.LobbyTime = 0;
        config.IsSpawnMinion = hasMinions;
        using var session = new LocalSession(new(new MatchRules(), content.Assets, config, PlayerCount: 1, Seed: 1), 0);
        var frame = session.Verified;
        while (frame.Global.Status != GamePlayStatus.Game) session.RunTick();

        var spawns = new List<(EntityRef Hedgehog, Fp Time)>();
        // 0 means that the creature hasn't been killed yet.
        Fp deathTime = 0;
        while (spawns.Count < 2 && frame.Global.GameTime < 180)
        {
            session.RunTick();
            // A creature is noted when it stands exactly on this nest and isn't known yet. The one
            // that returns is a different entity, so it becomes the second entry.
            foreach (var entity in frame.With<CharacterData, Transform2D>())
                if (frame.Get<CharacterData>(entity).Type == UnitType.NPC
                    && frame.Get<Transform2D>(entity).Position == new FpVec2(-32, 5)
                    && spawns.All(b => b.Hedgehog != entity))
                    spawns.Add((entity, frame.Global.GameTime));
            // The kill happens only once, at 60 seconds, when the first creature has had time to
            // appear.
            if (deathTime > 0 || frame.Global.GameTime < 60) continue;
            Assert.Single(spawns);   // no other creature appears while the first is alive
            // Health is set to 0 without a hit, so no attacker is involved in the death.
            frame.Get<CharacterData>(spawns[0].Hedgehog).BaseStats.Health.Value = 0;
            deathTime = frame.Global.GameTime;
        }
        // If no second creature came before 180 seconds, the access to spawns[1] fails the test.
        Assert.InRange((spawns[1].Time - deathTime).ToDouble(), 20, 90);
    }

    [Theory]
    [InlineData(0, 0)]   // the last wave would be tanks, which don't come so early
    [InlineData(-1, 1)]
    public void Minion_spawners_skip_their_last_wave_but_creature_spawners_dont(int team, int expected)
    {
        using var arena = new Arena();
        var nest = arena.Frame.Create();
        arena.Frame.Add<Transform2D>(nest);
        ref var spawner = ref arena.Frame.Add(nest, new Spawner
        {
            TeamID = team, Loop = true, Waves = arena.Frame.NewList<SpawnWave>()
        });
        // After the first wave, the long cooldown keeps the second from starting during the two
        // ticks, so WaveIndex shows which wave is next. For team 0, index 1 is the last and is
        // skipped, so the loop returns to 0; for team -1 it stays at 1.
        for (int i = 0; i < 2; i++) arena.Frame.Open(spawner.Waves).Add(new() { Cooldown = 100 });
        arena.Run(2);
        Assert.Equal(expected, spawner.WaveIndex);
    }
}
