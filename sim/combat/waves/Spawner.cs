using Velmora.Engine;

namespace Velmora.Sim;

public unsafe partial struct Spawner
{
    /// <summary>
    /// Match time in seconds until which lanes skip their last wave, if the enemy has all of its towers.
    /// </summary>
    const int EarlyGame = 240;

    /// <summary>Match times in seconds from which new minions are faster.</summary>
    const int FastFrom = 540, FasterFrom = 960;

    /// <summary>Speed that new minions get in addition, from FastFrom and from FasterFrom on.</summary>
    static readonly Fp SpeedBonus = (Fp)0.1, LateSpeedBonus = (Fp)0.2;

    /// <summary>Seconds until a dead minion disappears.</summary>
    static readonly Fp TimeToVanish = Fp.FromRaw(87381);   // 4 / 3

    /// <summary>Whether the spawner creates neutral creatures instead of minions.</summary>
    public readonly bool SpawnsCreatures => TeamID < 0;

    public void Update(Frame frame, EntityRef entity)
    {
        var waves = frame.Open(Waves);
        if (waves.Count == 0 || RequireAllKilled && frame.Exists(LastSpawned)) return;
        Time -= frame.DeltaTime;
        if (Time > 0) return;

        ref var wave = ref waves[WaveIndex];
        var place = frame.Get<Transform2D>(entity).Position;
        for (int i = 0; i < wave.WaveSize; i++) Spawn(frame, wave, place);
        Time = wave.Cooldown;
        WaveIndex++;

        if (WaveIndex == waves.Count - 1 && SkipsLastWave(frame))
        {
            Time += waves[WaveIndex].Cooldown;
            WaveIndex++;
        }
        if (WaveIndex < waves.Count) return;
        // Neutral creatures only repeat their last wave, the strongest one, because heroes get stronger during the
        // match.
        WaveIndex = SpawnsCreatures ? waves.Count - 1 : 0;
        if (Loop) IsCompleteSpawn = true;
        else frame.Destroy(entity);
    }

    /// <summary>
    /// Whether the last wave of a lane is skipped: early in the match, and later in every second round.
    /// </summary>
    readonly bool SkipsLastWave(Frame frame)
    {
        if (SpawnsCreatures) return false;
        ref var match = ref frame.Global;
        bool hasEnemyAllTowers = match.Towers(Globals.GetOpposingTeam(TeamID)) >= frame.LanePaths.TowerCount;
        return hasEnemyAllTowers && match.GameTime <= EarlyGame || LaneType == match.TankLaneType;
    }

    void Spawn(Frame frame, in SpawnWave wave, FpVec2 place)
    {
        if (!SpawnsCreatures && !(frame.Config.IsSpawnMinion && frame.Config.Mode.Lanes.Contains(LaneType))) return;
        var entity = frame.Create(wave.Prototype);
        LastSpawned = entity;
        var body = frame.Find<Transform2D>(entity);
        if (body != null) body->Position = place;
        var pathfinder = frame.Find<NavMeshPathfinder>(entity);
        if (pathfinder != null && Target != FpVec2.Zero) pathfinder->SetTarget(frame, Target);
        var minion = frame.Find<MinionAI>(entity);
        if (minion != null) minion->LaneType = LaneType;
        var controller = frame.Find<KCC>(entity);
        if (controller != null) controller->FaceRight = TeamID == 0;

        var unit = frame.Find<CharacterData>(entity);
        if (unit == null) return;
        unit->Cooldown = TimeToVanish;
        unit->TeamID = TeamID;
        var time = frame.Global.GameTime;
        ref var speed = ref unit->BaseStats.Speed;
        Fp speedBonus = 0;
        if (time > FasterFrom) speedBonus = LateSpeedBonus;
        else if (time > FastFrom) speedBonus = SpeedBonus;
        speed.MaxValue += speedBonus;
        speed.Value += speedBonus;
        InitMinionBaseStats(frame, ref *unit);
    }

    /// <summary>Replaces the minions of the waves, up to the end of the shorter list.</summary>
    public readonly void ReplacePrototype(Frame frame, AssetRefEntityPrototype[] prototypes)
    {
        var waves = frame.Open(Waves);
        for (int i = 0; i < Math.Min(waves.Count, prototypes.Length); i++) waves[i].Prototype = prototypes[i];
    }
}
