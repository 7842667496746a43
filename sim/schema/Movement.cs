using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Moves a unit and keeps it out of walls.</summary>
[Component(15)]
public partial struct KCC
{
    public AssetRefKCCSettings Settings;
    public Fp MaxSpeed;
    public Fp Acceleration;
    public FpVec2 Velocity;
    public FpVec2 Force;
    public bool FaceRight;
}

/// <summary>A unit that follows a lane.</summary>
[Component(16)]
public partial struct MinionAI
{
    public Fp ReactionTime;
    public Fp TargetDistance;
    public LaneType LaneType;
    public Fp MaxRandomSpread;
    public AssetRefMinionInfo Info;
}

/// <summary>How a stuck minion is noticed.</summary>
[Record]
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
    public Fp GrowthRate;
}

/// <summary>Grows in the garden, heals or hurts who takes it.</summary>
[Component(7)]
public partial struct Fruit
{
    public int TeamID;
    public Fp CD;
    public Fp Timed;
    public AssetRefEntityPrototype ProjectilePrototype;
}

/// <summary>A bush that hides who stands in it.</summary>
[Component(10)]
public partial struct Grass;

/// <summary>Sends the waves of one lane.</summary>
[Component(21)]
public partial struct Spawner
{
    public bool Loop;
    public bool RequireAllKilled;
    public int WaveIndex;
    public int TeamID;
    public ListOf<SpawnWave> Waves;
    public Fp Time;
    public FpVec2 RandomSpread;
    public FpVec2 Target;
    public LaneType LaneType;
    public EntityRef LastSpawned;
    public bool IsCompleteSpawn;
}

[Record]
public partial struct SpawnWave
{
    public AssetRefEntityPrototype Prototype;
    public Fp Cooldown;
    public int Index;
    public int WaveSize;
}

/// <summary>A gate that opens during the match.</summary>
[Component(17)]
public partial struct MovablePassage
{
    public MovableType Type;
    public Fp MovementRemaining;
}

/// <summary>A bot's memory and the input that it wishes for.</summary>
[Component(3)]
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
}
