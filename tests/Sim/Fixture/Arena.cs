/*
 * Runs the real match rules in a local session, on a map and with settings that are built in
 * memory. The constructor skips the lobby and puts the match straight into play, with no units on
 * the lawn. A test then adds units, sets inputs or sends commands, and calls Run so that the
 * session polls the inputs and advances the frame. Units are plain components with round numbers,
 * which keeps expected results easy to work out. The seed is fixed, so chance doesn't vary between
 * runs.
 */
using System.Runtime.CompilerServices;
using Velmora.Engine;

namespace Velmora.Sim.Tests;

/// <summary>A running match on an empty lawn, 80 by 40 units, with the units that a test creates.</summary>
public sealed class Arena : IDisposable
{
    // layers of the physics
    const int HeroLayer = 9, BuildingLayer = 13, BushLayer = 8;

    readonly Input[] inputs = new Input[Frame.MaxPlayers];
    readonly LocalSession session;

    /// <param name="blocks">outlines of the walls on the lawn</param>
    public Arena(MatchModeType mode = MatchModeType.Matching, params FpVec2[][] blocks)
    {
        var assets = new Assets();
        // The walkable ground ends one unit inside the outer walls. Extra blocks become walls
        // only; they aren't cut out of the ground, which stays a single polygon.
        var ground = new NavPolygons(Rectangle(39, 19), [[0, 1, 2, 3]], [0]);
        var map = assets.Add("map", new MapAsset
        {
            Walls = new([Rectangle(40, 20), .. blocks]), Ground = ground, UserAsset = Lanes
        });
        assets.Add("controller", new KCCSettings());
        assets.Add("shop", new ShopInfo());
        // The shop is found by its name, so this must match the name under which it was added
        // above.
        Config = new() { Map = new(map.Id), MatchModeType = mode, TeamSize = 3, ShopInfo = new(AssetId.Of("shop")) };
        session = new(new(new MatchRules(), assets, Config, PlayerCount, Seed: 1),
            [.. Enumerable.Range(0, PlayerCount)])
        {
            // BitCast throws if the two types differ in size, so Input has to stay exactly 16
            // bytes long.
            PollInput = slot => Unsafe.BitCast<Input, UInt128>(inputs[slot]),
        };
        // Replaces the lobby by the systems of a running game. The status is set as well, so a
        // test needs no players to join or start the match.
        Frame.Disable<LobbySystem>();
        Frame.Enable<GameControlSystem>();
        Frame.Enable<NavigationSystem>();
        Frame.Enable<GameplaySystems>();
        Frame.Global.Status = GamePlayStatus.Game;
    }

    /// <summary>
    /// Two teams of three, in line with TeamSize above.
    /// </summary>
    public const int PlayerCount = 6;

    public static LanePaths Lanes { get; } = new()
    {
        Sides = [CreateSide(-1), CreateSide(1)], CellTargetsNPCs = RepeatPoint(0, 0)
    };

    /// <summary>
    /// Builds one half of the map, mirrored by x, which is -1 for the left side and 1 for the
    /// right. The lane targets lie on the opposite side: for x = -1 the towers stand at -30, -20
    /// and -10, and the targets at 30.
    /// </summary>
    static MapSide CreateSide(int x) => new()
    {
        SpawnPoints = [new(35 * x, 0), new(35 * x, 3), new(35 * x, -3)],
        TowerPoints = [new(30 * x, 0), new(20 * x, 0), new(10 * x, 0)],
        CellTargetsUp = RepeatPoint(-30 * x, 5), CellTargetsDown = RepeatPoint(-30 * x, -5)
    };

    public RuntimeConfig Config { get; }
    public Frame Frame => session.Verified;
    public EventDelivery Events => session.Events;

    /// <summary>The input of a player. It stays the same until the test changes it.</summary>
    public ref Input this[int slot] => ref inputs[slot];

    public void Send(int slot, INetworkMessage command) => session.SendCommand(slot, command);
    public void SendRecord(int slot, RuntimePlayer record) => session.SendRecord(slot, record);

    public void Run(int ticks = 1)
    {
        // Each update passes a sixtieth of a second, which the tests count as one tick.
        for (int i = 0; i < ticks; i++) session.Update(1 / 60.0);
    }

    /// <summary>
    /// Rounding matters because a product such as 4.9 * 60 can fall just below a whole number, and
    /// the cast alone would then drop a tick.
    /// </summary>
    public void RunSeconds(double seconds) => Run((int)Math.Round(seconds * 60));

    public ref CharacterData Unit(EntityRef entity) => ref Frame.Get<CharacterData>(entity);
    public FpVec2 Position(EntityRef entity) => Frame.Get<Transform2D>(entity).Position;

    /// <summary>Creates a hero with 1000 health and a speed of 4. Even slots belong to team 0.</summary>
    public EntityRef AddHero(int slot, Fp x = default, Fp y = default)
    {
        // Slots alternate between the teams, and the index counts within a team: slot 3 is the
        // second hero of team 1. The same slot selects the input and the commands that control the
        // hero.
        var entity = AddUnit(UnitType.Hero, slot % 2, x, y, HeroLayer, (Fp)0.5);
        Frame.Add(entity, new PlayerData { Player = PlayerRef.Of(slot), Index = slot / 2 });
        Frame.Add<Score>(entity);
        Frame.Add(entity, new KCC { Settings = new(AssetId.Of("controller")), Acceleration = 100 });
        Frame.Add<NavMeshPathfinder>(entity);
        Frame.Add<NavMeshSteeringAgent>(entity);
        Frame.Add<Inventory>(entity);
        Frame.Add<PassiveAbility>(entity);
        return entity;
    }

    public EntityRef AddTower(int team, Fp x = default, Fp y = default, bool isBase = false)
    {
        var entity = AddUnit(isBase ? UnitType.Base : UnitType.Tower, team, x, y, BuildingLayer, (Fp)1.25);
        Frame.Add<TowerData>(entity);
        Unit(entity).TeamBase = isBase;
        return entity;
    }

    public EntityRef AddMinion(int team, Fp x = default, Fp y = default)
    {
        var entity = AddUnit(UnitType.Minion, team, x, y, 11, (Fp)0.4);
        Frame.Add<MinionAI>(entity);
        Unit(entity).MinionType = MinionType.Soldier;
        return entity;
    }

    public EntityRef AddBush(Fp x, Fp y)
    {
        var entity = Frame.Create();
        Frame.Add(entity, new Transform2D { Position = new(x, y) });
        // A trigger reports contacts without pushing units away, and Stay keeps reporting those
        // that remain inside.
        Frame.Add(entity, new PhysicsCollider2D
        {
            Radius = (Fp)1.25, Layer = BushLayer, IsTrigger = true, Enabled = true,
            Reports = ContactReports.Enter | ContactReports.Stay,
        });
        Frame.Add<Grass>(entity);
        return entity;
    }

    EntityRef AddUnit(UnitType type, int team, Fp x, Fp y, int layer, Fp radius)
    {
        var entity = Frame.Create();
        Frame.Add(entity, new Transform2D { Position = new(x, y) });
        Frame.Add(entity, new PhysicsCollider2D
        {
            Kind = BodyKind.Kinematic, Radius = radius, Layer = layer, Enabled = true
        });
        ref var unit = ref Frame.Add(entity, new CharacterData { Type = type, TeamID = team });
        unit.BaseStats.Health = new() { Value = 1000, MaxValue = 1000 };
        unit.BaseStats.Speed = new() { Value = 4, MaxValue = 10 };
        // Only the maximum is set. The unit starts without a shield, but effects have room to add
        // one.
        unit.BaseStats.Shield.MaxValue = 10000;
        unit.MinSpeed = (Fp)0.75;
        // The component holds just a handle; the list itself lives in the frame's heap and has to
        // be opened before an ability can be added.
        var abilities = new Abilities { ScheduleInterval = 1, Abilitys = Frame.NewList<Ability>() };
        Frame.Open(abilities.Abilitys).Add(new() { Type = AbilityType.Attack });
        Frame.Add(entity, abilities);
        return entity;
    }

    /// <summary>Applies an effect to a unit, and returns the health that the unit has lost.</summary>
    public Fp Hit(EntityRef target, EntityRef owner, StatsEffect effect, ItemData item = default)
    {
        // The effect applies at once, without a tick. Healing gives a negative result. The target
        // comes before the owner here, unlike in the Hit of TestArena, which takes the attacker
        // first.
        Fp before = Unit(target).BaseStats.Health.Value;
        Unit(target).ApplyStatsEffect(Frame, target, owner, ref effect, item, revert: false);
        return before - Unit(target).BaseStats.Health.Value;
    }

    /// <summary>
    /// Effects add their value to the health, so damage has to be passed as a negative number.
    /// </summary>
    public Fp Hit(EntityRef target, EntityRef owner, Fp damage, DamageType type = DamageType.None) =>
        Hit(target, owner, new StatsEffect { Value = -damage, DamageType = type });

    /// <summary>
    /// Lists the corners from the lower left, along the bottom and back along the top. The ground
    /// polygon refers to them by these positions, 0 to 3.
    /// </summary>
    public static FpVec2[] Rectangle(Fp halfWidth, Fp halfHeight, Fp x = default, Fp y = default) =>
    [
        new(x - halfWidth, y - halfHeight), new(x + halfWidth, y - halfHeight),
        new(x + halfWidth, y + halfHeight), new(x - halfWidth, y + halfHeight),
    ];

    static FpVec2[] RepeatPoint(Fp x, Fp y) => [.. Enumerable.Repeat(new FpVec2(x, y), 9)];

    public void Dispose() => session.Dispose();
}
