using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Results of a match of bots: its length, the winner, and what each hero did.</summary>
sealed class WatchedMatch
{
    /// <summary>The winning team; -1 if nobody has won in time.</summary>
    public int Winner { get; private set; } = -1;
    public double Minutes { get; private set; }

    /// <summary>
    /// Seconds from the moment at which the destroyed palace had 90 % of its health until its end. This is the time
    /// that its defenders had.
    /// </summary>
    public double SiegeSeconds { get; private set; }
    public List<WatchedHero> Heroes { get; } = [];
    public MatchStory Story { get; } = new();

    /// <summary>
    /// Scores of the heroes in each team, as players see them after a match. Rewards and ranks depend on them.
    /// </summary>
    public IReadOnlyList<float> WinnerScores => winnerScores;
    public IReadOnlyList<float> LoserScores => loserScores;

    readonly List<float> winnerScores = [], loserScores = [];
    readonly int[] lastIntactTick = new int[2];

    /// <summary>Command that repeats the match.</summary>
    public required string Command { get; init; }

    /// <param name="level">
    /// level of the match, which decides how well the bots play, see <see cref="AIBlackboardInitializer"/>
    /// </param>
    /// <param name="prepare">changes the heroes when play begins</param>
    public static WatchedMatch Play(Content content, int seed, int[] heroes, int maxMinutes,
        MatchModeType mode = MatchModeType.CreateRoom, int level = 0, Action<Frame>? prepare = null)
    {
        var plan = MatchPlan.OfBots(content, seed, heroes.Length, mode, level, heroes);
        using var frame = plan.CreateSetup(content).FirstFrame();
        var input = new TickInput();
        for (int slot = 0; slot < plan.Players; slot++)
            input.Slots[slot] = new() { Record = plan.Records[slot], Flags = SlotTick.NotPresent };
        var match = new WatchedMatch
        {
            Command = $"velmora match --seed {seed} --heroes {string.Join(',', heroes)} --mode {mode} --level {level}"
        };
        while (frame.Global.Status != GamePlayStatus.Finished && frame.Tick < maxMinutes * 60 * MatchPlan.TickRate)
        {
            frame.Step(input, verified: true);
            for (int slot = 0; slot < plan.Players; slot++) input.Slots[slot].Record = null;
            if (frame.Global.Status != GamePlayStatus.Game) continue;
            if (match.Heroes.Count == 0)
            {
                foreach (var entity in frame.With<PlayerData, CharacterData, Score>())
                {
                    int slot = frame.Get<PlayerData>(entity).Player.Slot;
                    match.Heroes.Add(new(entity, heroes[slot], frame.Get<CharacterData>(entity).TeamID));
                }
                prepare?.Invoke(frame);
            }
            foreach (var hero in match.Heroes) hero.Watch(frame);
            match.Story.Watch(frame);
            match.WatchPalaces(frame);
        }
        match.Complete(frame);
        return match;
    }

    /// <summary>Returns the team that has destroyed the enemy palace, or -1 if both still stand.</summary>
    public static int FindWinner(Frame frame)
    {
        foreach (var entity in frame.With<CharacterData, TowerData>())
            if (frame.Get<CharacterData>(entity) is { Type: UnitType.Base, IsDead: true } palace)
                return 1 - palace.TeamID;
        return -1;
    }

    void WatchPalaces(Frame frame)
    {
        foreach (var entity in frame.With<CharacterData, TowerData>())
            if (frame.Get<CharacterData>(entity) is { Type: UnitType.Base } palace
                && palace.BaseStats.Health.Value >= palace.BaseStats.Health.MaxValue * (Fp)0.9)
                lastIntactTick[palace.TeamID] = frame.Tick;
    }

    void Complete(Frame frame)
    {
        Minutes = frame.Global.GameTime.ToDouble() / 60;
        Winner = FindWinner(frame);
        if (Winner >= 0) SiegeSeconds = (frame.Tick - lastIntactTick[1 - Winner]) / (double)MatchPlan.TickRate;
        foreach (var hero in Heroes) hero.Complete(frame);
        foreach (var hero in MatchScores.Of(frame, Winner).Heroes)
            (hero.Team == Winner ? winnerScores : loserScores).Add(hero.Score);
    }
}

/// <summary>Statistics of a hero in a match, and whether its bot plays properly.</summary>
sealed class WatchedHero(EntityRef entity, int index, int team)
{
    /// <summary>Distance from the hero's spawn point within which the hero counts as at home.</summary>
    public const int FountainRange = 6;

    /// <summary>Distance within which a hero counts as staying in one spot.</summary>
    const int SpotRadius = 3;

    FpVec2 lastSpot;
    int idleSinceTick;
    bool wasRecalling;

    public int Index => index;
    public int Team => team;
    public int RecallCount { get; private set; }

    /// <summary>
    /// The longest time in seconds in which the living hero stayed in one spot away from home, without hitting or being
    /// hit.
    /// </summary>
    public double MaxIdleSeconds { get; private set; }
    public Score Score { get; private set; }
    public int Level { get; private set; }
    public double Gold { get; private set; }
    public int EquipmentCount { get; private set; }

    /// <summary>Match time in seconds at which the hero had all its equipment; infinity: never.</summary>
    public double EquipmentCompleteTime { get; private set; } = double.PositiveInfinity;

    /// <summary>
    /// Whether the bot levels up, buys, returns home and fights. A death counts as a return, because the hero respawns
    /// at home.
    /// </summary>
    public bool PlaysProperly => Level > 0 && EquipmentCount > 0 && RecallCount + Score.Deaths > 0
        && Score.TotalDamage > 0;

    public void Watch(Frame frame)
    {
        ref var unit = ref frame.Get<CharacterData>(entity);
        var position = frame.Get<Transform2D>(entity).Position;
        bool isHome = FpVec2.Distance(position, AIUtils.SpawnPoint(frame, entity)) < FountainRange;
        if (wasRecalling && !unit.IsBackToCity && isHome) RecallCount++;
        wasRecalling = unit.IsBackToCity && !isHome;
        if (isHome || unit.IsDead || Math.Max(unit.AttackingFrame, unit.InjuredFrame) == frame.Tick
            || FpVec2.Distance(position, lastSpot) > SpotRadius)
        {
            lastSpot = position;
            idleSinceTick = frame.Tick;
        }
        MaxIdleSeconds = Math.Max(MaxIdleSeconds, (frame.Tick - idleSinceTick) / (double)MatchPlan.TickRate);
        if (frame.Tick % MatchPlan.TickRate == 0 && double.IsInfinity(EquipmentCompleteTime) && HasAllEquipment(frame))
            EquipmentCompleteTime = frame.Global.GameTime.ToDouble();
    }

    bool HasAllEquipment(Frame frame)
    {
        ref var inventory = ref frame.Get<Inventory>(entity);
        var items = frame.Open(inventory.Items);
        foreach (int piece in frame.Open(inventory.Preset))
            if (InventorySystem.IndexOf(items, piece) < 0) return false;
        return true;
    }

    public void Complete(Frame frame)
    {
        ref var unit = ref frame.Get<CharacterData>(entity);
        Score = frame.Get<Score>(entity);
        Level = unit.Level;
        Gold = unit.TotalCoins.ToDouble();
        foreach (ref var item in frame.Open(frame.Get<Inventory>(entity).Items))
            if (item.Index > 0) EquipmentCount++;
    }
}
