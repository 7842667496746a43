using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Sends one team's minions down one lane, wave after wave, or the garden's own creatures to their place.</summary>
public unsafe partial struct Spawner
{
    const int EarlyGame = 240, FastFrom = 540, FasterFrom = 960;
    static readonly Fp TimeToVanish = Fp.FromRaw(87381);   // of a fallen minion
    static readonly Fp Fast = (Fp)0.1, Faster = (Fp)0.2;

    /// <summary>Of no side: its waves count for no lane.</summary>
    public readonly bool IsWild => TeamID < 0;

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
        WaveIndex = IsWild ? waves.Count - 1 : 0;               // heroes grow all the time: who comes for them doesn't begin small again
        if (Loop) IsCompleteSpawn = true;
        else frame.Destroy(entity);
    }

    /// <summary>On the lanes the last wave is left out early in the match, and in turn on one of them.</summary>
    readonly bool SkipsLastWave(Frame frame)
    {
        if (IsWild) return false;
        ref var match = ref frame.Global;
        int enemyTowers = match.Towers(Globals.FoesOf(TeamID));
        return enemyTowers >= 2 && match.GameTime <= EarlyGame || LaneType == match.TankLaneType;
    }

    void Spawn(Frame frame, in SpawnWave wave, FpVec2 place)
    {
        if (!IsWild && !(frame.Config.IsSpawnMinion && frame.Config.Mode.Lanes.Contains(LaneType))) return;
        var entity = LastSpawned = frame.Create(wave.Prototype);
        var body = frame.Find<Transform2D>(entity);
        if (body != null) body->Position = place;
        var way = frame.Find<NavMeshPathfinder>(entity);
        if (way != null && Target != FpVec2.Zero) way->SetTarget(frame, Target);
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
        var haste = time > FasterFrom ? Faster : time > FastFrom && time < FasterFrom ? Fast : 0;
        speed.MaxValue += haste;
        speed.Value += haste;
        InitMinionBaseStats(frame, ref *unit);
    }

    /// <summary>Puts other minions into the waves, as far as both lists reach.</summary>
    public readonly void ReplacePrototype(Frame frame, AssetRefEntityPrototype[] prototypes)
    {
        var waves = frame.Open(Waves);
        for (int i = 0; i < Math.Min(waves.Count, prototypes.Length); i++) waves[i].Prototype = prototypes[i];
    }
}
