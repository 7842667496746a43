using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>A hero as the laws see him: before the last tick, after it, and what they remember of him.</summary>
sealed unsafe class Cat(Witness witness, EntityRef entity)
{
    /// <summary>Skills are numbered like their buttons, and healing comes before them.</summary>
    public const int Heal = 0, Skills = 3;

    readonly Ability[] could = new Ability[Skills + 1], can = new Ability[Skills + 1];
    readonly Dictionary<(string, int, int), int> numbers = [];
    readonly Dictionary<Type, object> notes = [];

    public Witness Witness => witness;
    public Frame Frame => witness.Frame;
    public EntityRef Entity => entity;
    public string Name { get; } = Path.GetFileName(witness.Frame.Assets.Find(witness.Frame.Get<View>(entity).Prototype)?.Name ?? "");
    public int Slot { get; private set; } = -1;

    public CharacterData Was, Now;
    public FpVec2 WasAt, At;
    public Score WasScore, Score;

    /// <summary>What his player does in this tick, or the bot in his place, as far as the rules let him.</summary>
    public Input WasInput, Input;

    /// <summary>What his player asks for, and where he aimed last.</summary>
    public Input Asked;
    public IWire? Command;
    readonly FpVec2[] aims = new FpVec2[byte.MaxValue + 1];

    /// <summary>His gold, and his equipment at its price.</summary>
    public Fp WasWorth, Worth;

    /// <summary>What is behind a button, before the last tick and after it.</summary>
    public ref readonly Ability Could(int button) => ref could[button];
    public ref readonly Ability Can(int button) => ref can[button];

    public bool IsNew { get; private set; }
    public bool Falls => !Was.IsDead && Now.IsDead;
    public bool Returns => Was.IsDead && !Now.IsDead;
    public bool Lives => !Was.IsDead && !Now.IsDead;
    public bool StaysDead => Was.IsDead && Now.IsDead;

    public Fp Lost => Was.BaseStats.Health.Value - Now.BaseStats.Health.Value;

    /// <summary>He can have as much health as before.</summary>
    public bool IsAsLarge => Was.BaseStats.Health.MaxValue == Now.BaseStats.Health.MaxValue;

    /// <summary>In his first match nobody can be felled, and he gets gold and a skill back for what he has learnt.</summary>
    public bool IsLesson => Frame.Config.MatchModeType == MatchModeType.NoviceGuidance;

    public bool IsHome => FpVec2.Distance(At, AIUtils.SpawnPoint(Frame, entity)) < WatchedHero.FountainRange;

    /// <summary>An animation of his own holds him.</summary>
    public bool IsBusy { get; private set; }

    /// <summary>A foe holds him.</summary>
    public bool IsHeld => Now.Airborne.IsEnabled
        || Now.PlayerState is PlayerState.Airborne or PlayerState.Stunned or PlayerState.Unmovable or PlayerState.Silenced or PlayerState.Disappear;

    /// <summary>For how many ticks nothing has held him, and he hasn't walked or dashed by himself.</summary>
    public int FreeFor { get; private set; }

    /// <summary>The player for whom the hero was made, if he has his slot; null for a bot's hero.</summary>
    public RuntimePlayer? Player => Frame.GetPlayerData(Slot) is { } player && Frame.Get<PlayerData>(entity).UserId.Equals(QString64.Cut(player.UserId))
        ? player : null;

    public void See()
    {
        ref var abilities = ref Frame.Get<Abilities>(entity);
        IsNew = Slot < 0;
        Slot = Frame.Get<PlayerData>(entity).Player.Slot;
        (Was, Now) = (Now, Frame.Get<CharacterData>(entity));
        (WasAt, At) = (At, Frame.Get<Transform2D>(entity).Position);
        (WasScore, Score) = (Score, Frame.Get<Score>(entity));
        (WasInput, Input, Asked, Command) = (Input, Frame.GetPlayerInput(Slot), witness.Asked(Slot), Frame.GetPlayerCommand(Slot));
        aims[Input.skillId] = Input.abilityDirection * Input.AbilityDistance;
        (WasWorth, Worth) = (Worth, Now.Coins + PriceOfAll());
        can.CopyTo(could, 0);
        can[Heal] = abilities.Recovery;
        for (int button = 1; button <= Skills; button++) can[button] = *abilities.GetAbility(Frame, AbilityType.Attack + button);
        IsBusy = abilities.IsPlayAbilityAnim(Frame, entity);
        FreeFor = Lives && !IsHeld && !IsBusy && !abilities.IsDrift(Frame) && !abilities.IsPathFinding(Frame, entity) ? FreeFor + 1 : 0;
    }

    int PriceOfAll()
    {
        int sum = 0;
        foreach (ref var item in Frame.Open(Frame.Get<Inventory>(entity).Items)) sum += InventorySystem.GetCommodityInfo(Frame, item.Index)?.Price ?? 0;
        return sum;
    }

    public bool Wears(EquipSkillName skill)
    {
        foreach (ref var item in Frame.Open(Frame.Get<Inventory>(entity).Items))
            if (InventorySystem.GetCommodityInfo(Frame, item.Index) is { } info && info.EquipSkills.Exists(s => s.EquipSkillName == skill)) return true;
        return false;
    }

    /// <summary>If he asked for this skill now nobody would be there, or only somebody who comes or goes just then.</summary>
    public bool FindsNobody(int button) => FindsNobody(Frame, button);

    /// <summary>The same before a tick: who appears in it comes too late for what was pressed.</summary>
    public bool FoundNobody(int button, int tick) => FindsNobody(witness.At(tick - 1), button);

    bool FindsNobody(Frame frame, int button)
    {
        if (button == Heal) return false;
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
        return skill.FindsNobody(frame, entity, aims[button]);
    }

    // ---- what laws remember. They are asked in every tick

    /// <summary>A number of this hero that belongs to the line that asks. It begins with 0.</summary>
    /// <param name="which">if the line needs several</param>
    public ref int Number(int which = 0, [CallerFilePath] string file = "", [CallerLineNumber] int line = 0) =>
        ref CollectionsMarshal.GetValueRefOrAddDefault(numbers, (file, line, which), out _);

    /// <summary>For how many ticks something has been so, for the line that asks.</summary>
    public int For(bool isSo, [CallerFilePath] string file = "", [CallerLineNumber] int line = 0)
    {
        ref int ticks = ref Number(0, file, line);
        return ticks = isSo ? ticks + 1 : 0;
    }

    /// <summary>What needs more than a number.</summary>
    public T Notes<T>() where T : class, new() => (T)(notes.GetValueOrDefault(typeof(T)) ?? (notes[typeof(T)] = new T()));
}
