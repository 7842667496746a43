using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// What the laws know about a hero: its state before and after the last tick, and notes that the laws keep from tick to
/// tick.
/// </summary>
sealed unsafe class TrackedHero(MatchObserver observer, EntityRef entity)
{
    /// <summary>
    /// Index of the recovery ability, and the number of skills. Skills have the numbers of their buttons, from 1.
    /// </summary>
    public const int RecoveryButton = 0, SkillCount = 3;

    readonly Ability[] previousAbilities = new Ability[SkillCount + 1], currentAbilities = new Ability[SkillCount + 1];
    readonly Dictionary<(string, int, int), int> counters = [];
    readonly Dictionary<Type, object> notes = [];

    public MatchObserver Observer => observer;
    public Frame Frame => observer.Frame;
    public EntityRef Entity => entity;
    public string Name { get; } =
        Path.GetFileName(observer.Frame.Assets.Find(observer.Frame.Get<View>(entity).Prototype)?.Name ?? "");
    public int Slot { get; private set; } = -1;

    /// <summary>The hero's data before and after the last tick.</summary>
    public CharacterData PreviousData, Data;

    /// <summary>The hero's position before and after the last tick.</summary>
    public FpVec2 PreviousPosition, Position;

    /// <summary>The hero's score before and after the last tick.</summary>
    public Score PreviousScore, Score;

    /// <summary>
    /// The input that the rules have accepted before and in the last tick. It comes from the player, or from the bot
    /// that replaces them.
    /// </summary>
    public Input PreviousInput, Input;

    /// <summary>The input and the command that the player has sent for the last tick.</summary>
    public Input SentInput;
    public INetworkMessage? Command;

    /// <summary>The last aim for each button.</summary>
    readonly FpVec2[] aims = new FpVec2[byte.MaxValue + 1];

    /// <summary>Gold plus the price of all equipment, before and after the last tick.</summary>
    public Fp PreviousWorth, Worth;

    /// <summary>Returns the ability of a button as it was before the last tick.</summary>
    public ref readonly Ability GetPreviousAbility(int button) => ref previousAbilities[button];

    /// <summary>Returns the ability of a button as it is after the last tick.</summary>
    public ref readonly Ability GetAbility(int button) => ref currentAbilities[button];

    /// <summary>Whether the hero has appeared in the last tick.</summary>
    public bool IsNew { get; private set; }
    public bool HasJustDied => !PreviousData.IsDead && Data.IsDead;
    public bool HasJustRespawned => PreviousData.IsDead && !Data.IsDead;
    public bool StaysAlive => !PreviousData.IsDead && !Data.IsDead;
    public bool StaysDead => PreviousData.IsDead && Data.IsDead;

    /// <summary>Health that the hero has lost in the last tick; negative if it gained health.</summary>
    public Fp LostHealth => PreviousData.BaseStats.Health.Value - Data.BaseStats.Health.Value;

    /// <summary>Whether the maximum health hasn't changed.</summary>
    public bool KeepsMaxHealth => PreviousData.BaseStats.Health.MaxValue == Data.BaseStats.Health.MaxValue;

    /// <summary>
    /// Whether this is the tutorial, in which the player can't die, and gets gold and a cooldown reset for completed
    /// lessons.
    /// </summary>
    public bool IsTutorial => Frame.Config.MatchModeType == MatchModeType.NoviceGuidance;

    public bool IsAtBase => FpVec2.Distance(Position, AIUtils.SpawnPoint(Frame, entity)) < WatchedHero.FountainRange;

    /// <summary>Whether an animation of its own holds the hero.</summary>
    public bool IsBusy { get; private set; }

    /// <summary>Whether a control state holds the hero.</summary>
    public bool IsHeld => Data.Airborne.IsEnabled || Data.PlayerState is PlayerState.Airborne or PlayerState.Stunned
        or PlayerState.Unmovable or PlayerState.Silenced or PlayerState.Disappear;

    /// <summary>
    /// Number of ticks in which the player could steer the hero: nothing held it, and it didn't dash or follow a
    /// target.
    /// </summary>
    public int FreeTicks { get; private set; }

    /// <summary>
    /// The player for whom the hero was created. Null for a bot's hero, and if the slot now belongs to another player.
    /// </summary>
    public RuntimePlayer? Player => Frame.GetPlayerData(Slot) is { } player
        && Frame.Get<PlayerData>(entity).UserId.Equals(QString64.Truncate(player.UserId))
        ? player : null;

    public void Update()
    {
        ref var abilities = ref Frame.Get<Abilities>(entity);
        IsNew = Slot < 0;
        Slot = Frame.Get<PlayerData>(entity).Player.Slot;
        (PreviousData, Data) = (Data, Frame.Get<CharacterData>(entity));
        (PreviousPosition, Position) = (Position, Frame.Get<Transform2D>(entity).Position);
        (PreviousScore, Score) = (Score, Frame.Get<Score>(entity));
        PreviousInput = Input;
        Input = Frame.GetPlayerInput(Slot);
        SentInput = observer.GetSentInput(Slot);
        Command = Frame.GetPlayerCommand(Slot);
        aims[Input.skillId] = Input.abilityDirection * Input.AbilityDistance;
        (PreviousWorth, Worth) = (Worth, Data.Coins + SumEquipmentPrices());
        currentAbilities.CopyTo(previousAbilities, 0);
        currentAbilities[RecoveryButton] = abilities.Recovery;
        for (int button = 1; button <= SkillCount; button++)
            currentAbilities[button] = *abilities.GetAbility(Frame, AbilityType.Attack + button);
        IsBusy = abilities.IsPlayAbilityAnim(Frame, entity);
        bool isFree = StaysAlive && !IsHeld && !IsBusy && !abilities.IsDrift(Frame)
            && !abilities.IsPathFinding(Frame, entity);
        FreeTicks = isFree ? FreeTicks + 1 : 0;
    }

    int SumEquipmentPrices()
    {
        int sum = 0;
        foreach (ref var item in Frame.Open(Frame.Get<Inventory>(entity).Items))
            sum += InventorySystem.GetCommodityInfo(Frame, item.Index)?.Price ?? 0;
        return sum;
    }

    public bool HasEquipmentSkill(EquipSkillName skill)
    {
        foreach (ref var item in Frame.Open(Frame.Get<Inventory>(entity).Items))
            if (InventorySystem.GetCommodityInfo(Frame, item.Index) is { } info
                && info.EquipSkills.Exists(s => s.EquipSkillName == skill)) return true;
        return false;
    }

    /// <summary>
    /// Whether the skill wouldn't find a target if it were used now. Targets at the very edge of its range don't count.
    /// </summary>
    public bool HasNoTarget(int button) => HasNoTarget(Frame, button);

    /// <summary>
    /// Whether the skill wouldn't have found a target before a tick. Units that only appear in that tick come too late.
    /// </summary>
    public bool HadNoTarget(int button, int tick) => HasNoTarget(observer.GetFrame(tick - 1), button);

    bool HasNoTarget(Frame frame, int button)
    {
        if (button == RecoveryButton) return false;
        var skill = *frame.Get<Abilities>(entity).GetAbility(frame, AbilityType.Attack + button);
        if (skill.Data.Field == AbilityData.SKILLSHOT)
        {
            skill.Data.SkillShot.AttackRange -= Fp.Half;
            skill.Data.SkillShot.ViewRange -= Fp.Half;
        }
        else if (skill.Data.Field == AbilityData.RANGESKILL)
        {
            skill.Data.RangeSkill.AttackRange -= Fp.Half;
            skill.Data.RangeSkill.SkillRange -= Fp.Half;
        }
        return skill.HasNoTarget(frame, entity, aims[button]);
    }

    // ---- notes of the laws, each of which runs once per tick

    /// <summary>Returns a number that belongs to this hero and to the calling line of code. It starts at 0.</summary>
    /// <param name="id">distinguishes several numbers of the same line</param>
    public ref int GetCounter(int id = 0, [CallerFilePath] string file = "", [CallerLineNumber] int line = 0) =>
        ref CollectionsMarshal.GetValueRefOrAddDefault(counters, (file, line, id), out _);

    /// <summary>
    /// Returns for how many ticks in a row a condition has been true. Each calling line has a count of its own.
    /// </summary>
    public int CountTicks(bool condition, [CallerFilePath] string file = "", [CallerLineNumber] int line = 0)
    {
        ref int ticks = ref GetCounter(0, file, line);
        ticks = condition ? ticks + 1 : 0;
        return ticks;
    }

    /// <summary>Returns an object for notes that need more than a number, one of each type for each hero.</summary>
    public T GetNotes<T>() where T : class, new()
    {
        if (notes.TryGetValue(typeof(T), out var existingNotes)) return (T)existingNotes;
        var newNotes = new T();
        notes[typeof(T)] = newNotes;
        return newNotes;
    }
}
