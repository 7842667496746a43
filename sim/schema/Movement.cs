using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Character controller, which moves a unit and keeps it out of walls.</summary>
[Component(15)]
public partial struct KCC
{
    /// <summary>Settings for moving around obstacles, such as the asset "shared/walking".</summary>
    public AssetRefKCCSettings Settings;

    [State] public Fp MaxSpeed;

    /// <summary>Speed gained per second until the unit reaches its full speed.</summary>
    public Fp Acceleration;

    [State] public FpVec2 Velocity;
    /// <summary>Speed that pulls or pushes the unit in this tick.</summary>
    [State] public FpVec2 Force;
    /// <summary>Whether the unit looks to the right.</summary>
    [State] public bool FaceRight;
}

/// <summary>A unit that follows a lane.</summary>
[Component(16)]
public partial struct MinionAI
{
    [Unread] public Fp ReactionTime;
    [Unread] public Fp TargetDistance;
    [State] public LaneType LaneType;
    [Unread] public Fp MaxRandomSpread;
    [Unread] public AssetRefMinionInfo Info;
}

/// <summary>Recent turns of a minion, which show whether it is stuck.</summary>
[Record, State]
public partial struct MinionHistoryMovement
{
    /// <summary>Tick in which counting began.</summary>
    public int HistoryFrameNumber;
    /// <summary>Number of turns in the opposite direction.</summary>
    public int FlipTimes;
    public FpVec2 LastDesiredDirection;
}

/// <summary>A skill object whose collider grows.</summary>
[Component(11)]
public partial struct GrowCollider
{
    /// <summary>Growth of the radius per second.</summary>
    public Fp GrowthRate;
}

/// <summary>A fruit in the garden, which heals or hurts the hero who eats it.</summary>
[Component(7)]
public partial struct Fruit
{
    [State] public int TeamID;

    /// <summary>Seconds until the fruit is ripe again after a hero has eaten it.</summary>
    public Fp CD;

    /// <summary>Seconds until the fruit is ripe for the first time.</summary>
    public Fp Timed;

    /// <summary>Object that heals or hurts the hero.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}

/// <summary>A bush, which hides the heroes in it.</summary>
[Component(10)]
public partial struct Grass;

/// <summary>Spawns the waves of a lane, or neutral creatures.</summary>
[Component(21)]
public partial struct Spawner
{
    /// <summary>
    /// Whether the waves repeat after the last one. For neutral creatures only the last wave repeats.
    /// </summary>
    public bool Loop;

    /// <summary>Whether the next wave waits until the unit spawned last is dead.</summary>
    public bool RequireAllKilled;

    /// <summary>Position of the next wave in <see cref="Waves"/>.</summary>
    [State] public int WaveIndex;

    /// <summary>
    /// -1: the units are neutral. Otherwise, the units belong to the team on whose half of the map the spawner stands.
    /// </summary>
    public int TeamID;

    /// <summary>
    /// Waves in their order. A lane's last wave is its tank minion. It is skipped early in the match, and later in
    /// every second round.
    /// </summary>
    public ListOf<SpawnWave> Waves;

    /// <summary>Seconds until the first wave.</summary>
    public Fp Time;

    [Unread] public FpVec2 RandomSpread;
    /// <summary>The first goal of minions on their lane.</summary>
    [State] public FpVec2 Target;

    /// <summary>Lane of the minions.</summary>
    public LaneType LaneType;

    /// <summary>The unit that was spawned last.</summary>
    [State] public EntityRef LastSpawned;
    /// <summary>Whether the spawner has sent all waves of the current round.</summary>
    [State] public bool IsCompleteSpawn;
}

/// <summary>Units that appear together.</summary>
[Record]
public partial struct SpawnWave
{
    /// <summary>Unit to spawn.</summary>
    public AssetRefEntityPrototype Prototype;

    /// <summary>Seconds until the next wave.</summary>
    public Fp Cooldown;

    [Unread] public int Index;

    /// <summary>Number of units.</summary>
    public int WaveSize;
}

/// <summary>A gate that opens during the match.</summary>
[Component(17)]
public partial struct MovablePassage
{
    /// <summary>Path that the gate closes. Each path opens at its own time.</summary>
    public MovableType Type;

    /// <summary>
    /// Seconds for which the gate still moves, at one unit per second. Below 0, the path is open.
    /// </summary>
    public Fp MovementRemaining;
}

/// <summary>A bot's memory, and its next input.</summary>
[Component(3), State]
public partial struct AiConfig
{
    /// <summary>Damage that the bot expects from each hero.</summary>
    public AssetRefAiHeroConfig AiHeroConfig;
    /// <summary>The behaviour graphs for the hero's role.</summary>
    public AssetRefBlackboardInitializer BlackboardInitializer;
    /// <summary>Seconds between two checks whether bots should hunt an enemy or retreat.</summary>
    public Fp GankTime;
    /// <summary>Seconds until the next of these checks.</summary>
    public Fp GankTimed;
    /// <summary>Heroes of the bot's team that were near it in the last check.</summary>
    public ListOf<EntityRef> GankTeam;
    /// <summary>Unused.</summary>
    public Fp RandomNumber;
    /// <summary>Unused.</summary>
    public Fp Probability;
    /// <summary>Unused.</summary>
    public Fp RandomTimed;
    /// <summary>Number of ticks after <see cref="FrameNumber"/> in which the bot doesn't react.</summary>
    public Fp ReactionTime;
    /// <summary>Tick in which the bot last reacted.</summary>
    public Fp FrameNumber;
    /// <summary>Direction in which the bot walks, with a random part.</summary>
    public FpVec2 RNGDirection;
    /// <summary>The bot's input for the next tick.</summary>
    public Input Input;
    /// <summary>Destination of the bot, as a <see cref="FindPlaceMode"/>.</summary>
    public int CurrentMode;
    /// <summary>The bot's previous destination, as a <see cref="FindPlaceMode"/>.</summary>
    public int PreviousMode;

    /// <summary>Direction in which the bot last walked.</summary>
    public FpVec2 Heading;
    /// <summary>Tick in which the bot last turned back.</summary>
    public int TurnedAt;
}
