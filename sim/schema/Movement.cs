using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Moves a unit and keeps it out of walls.</summary>
[Component(15)]
public partial struct KCC
{
    /// <summary>How it finds its way round others: "shared/walking".</summary>
    public AssetRefKCCSettings Settings;

    [State] public Fp MaxSpeed;

    /// <summary>What its speed gains in a second until it is as fast as the unit.</summary>
    public Fp Acceleration;

    [State] public FpVec2 Velocity;
    [State] public FpVec2 Force;
    [State] public bool FaceRight;
}

/// <summary>A unit that follows a lane.</summary>
[Component(16)]
public partial struct MinionAI
{
    [State] public Fp ReactionTime;
    [Unread] public Fp TargetDistance;
    [State] public LaneType LaneType;
    [Unread] public Fp MaxRandomSpread;
    [Unread] public AssetRefMinionInfo Info;
}

/// <summary>How a stuck minion is noticed.</summary>
[Record, State]
public partial struct MinionHistoryMovement
{
    public int HistoryFrameNumber;
    public int FlipTimes;
    public FpVec2 LastDesiredDirection;
}

/// <summary>A skill object whose circle grows.</summary>
[Component(11)]
public partial struct GrowCollider
{
    /// <summary>What its radius gains in a second.</summary>
    public Fp GrowthRate;
}

/// <summary>Grows in the garden, heals or hurts who takes it.</summary>
[Component(7)]
public partial struct Fruit
{
    [State] public int TeamID;

    /// <summary>Seconds until it is ripe again.</summary>
    public Fp CD;

    /// <summary>Seconds until it is ripe for the first time.</summary>
    public Fp Timed;

    /// <summary>Heals or hurts who eats it.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}

/// <summary>A bush that hides who stands in it.</summary>
[Component(10)]
public partial struct Grass;

/// <summary>Sends the waves of one lane.</summary>
[Component(21)]
public partial struct Spawner
{
    /// <summary>After the last wave the first comes again; of the garden's own creatures the last.</summary>
    public bool Loop;

    /// <summary>The next wave waits until the last of this one has fallen.</summary>
    public bool RequireAllKilled;

    [State] public int WaveIndex;

    /// <summary>-1: its waves belong to nobody. Else the half of the map says their team.</summary>
    public int TeamID;

    /// <summary>One after the other. The last of a lane comes later in the match, and then on one lane at a time.</summary>
    public ListOf<SpawnWave> Waves;

    /// <summary>Seconds until the first wave.</summary>
    public Fp Time;

    [Unread] public FpVec2 RandomSpread;
    [State] public FpVec2 Target;

    /// <summary>Where its waves walk.</summary>
    public LaneType LaneType;

    [State] public EntityRef LastSpawned;
    [State] public bool IsCompleteSpawn;
}

[Record]
public partial struct SpawnWave
{
    /// <summary>Who comes.</summary>
    public AssetRefEntityPrototype Prototype;

    /// <summary>Seconds until the next wave.</summary>
    public Fp Cooldown;

    [Unread] public int Index;

    /// <summary>How many come.</summary>
    public int WaveSize;
}

/// <summary>A gate that opens during the match.</summary>
[Component(17)]
public partial struct MovablePassage
{
    /// <summary>Which way it closes, and with that, when it opens.</summary>
    public MovableType Type;

    /// <summary>For how many seconds it moves aside, a unit in each.</summary>
    public Fp MovementRemaining;
}

/// <summary>A bot's memory and the input that it wishes for.</summary>
[Component(3), State]
public partial struct AiConfig
{
    public AssetRefAiHeroConfig AiHeroConfig;
    public AssetRefBlackboardInitializer BlackboardInitializer;
    public Fp GankTime;
    public Fp GankTimed;
    public ListOf<EntityRef> GankTeam;
    public Fp RandomNumber;
    public Fp Probability;
    public Fp RandomTimed;
    public Fp ReactionTime;
    public Fp FrameNumber;
    public FpVec2 RNGDirection;
    public Input Input;
    public int CurrentMode;
    public int PreviousMode;

    /// <summary>Which way he has set out last, and the tick in which he turned round to it.</summary>
    public FpVec2 Heading;
    public int TurnedAt;
}
