using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Something that a skill object has put on a unit, and that goes with it.</summary>
/// <param name="Left">for how many seconds it stays</param>
readonly record struct Loan(EntityRef Item, EntityRef To, EffectData Effect, Fp Left)
{
    public bool IsMark => Effect.Field == EffectData.MARK;
    public bool IsShield => Effect.Field == EffectData.STATS && Effect.Stats.Type == StatsType.Shield;
}

/// <summary>Watches a match. After each tick it has its heroes at hand, and what the match has told of them.</summary>
sealed class Witness
{
    readonly KeptMatch kept;
    readonly List<Action> forget = [];
    readonly HashSet<EntityRef> gone = [];
    readonly HashSet<(Law, int)> broken = [];
    readonly int errors = Log.Errors;

    public Witness(KeptMatch kept)
    {
        this.kept = kept;
        (Numbers, Stuns, Payments, Kills, Votes) = (Hear<EventChangesHealth>(), Hear<EventStunned>(), Hear<EventAddCoin>(), Hear<EventKillMessage>(),
            Hear<EventSurrender>());
        Look();
    }

    public Frame Frame => kept.Verified;
    public Twin Twin => kept.Twin;

    public bool IsAway(int slot) => (Frame.GetPlayerInputFlags(slot) & SlotTick.NotPresent) != 0;

    /// <summary>What a player has asked for in the last tick; nothing while he is away.</summary>
    public Input Asked(int slot) =>
        kept.InputOf(Frame.Tick).Slots[slot] is { Flags: 0, Input: var input } ? Unsafe.BitCast<UInt128, Input>(input) : default;

    public List<Cat> Cats { get; } = [];

    /// <summary>What the last tick has told.</summary>
    public List<EventChangesHealth> Numbers { get; }
    public List<EventStunned> Stuns { get; }
    public List<EventAddCoin> Payments { get; }
    public List<EventKillMessage> Kills { get; }
    public List<EventSurrender> Votes { get; }

    /// <summary>What lies on units: before the last tick, and after it.</summary>
    public List<Loan> WasLent { get; private set; } = [];
    public List<Loan> Lent { get; private set; } = [];

    /// <summary>On whom something lies whose hero has left the match, and what.</summary>
    public Dictionary<EntityRef, EntityRef> Orphaned { get; } = [];

    /// <summary>The switches of practice, by slot, as their player has left them.</summary>
    public PracticeSettingCommand?[] Switches { get; } = new PracticeSettingCommand?[Frame.MaxPlayers];

    /// <summary>How he strikes by himself, by slot, as he has set it last: 0 where he has left it.</summary>
    public (int Mode, int Lock)[] Settings { get; } = new (int, int)[Frame.MaxPlayers];

    public bool HasFailed => Log.Errors > errors;

    List<T> Hear<T>() where T : unmanaged, IFrameEvent
    {
        var heard = new List<T>();
        kept.Events.Subscribe<T>(this, heard.Add);
        forget.Add(heard.Clear);
        return heard;
    }

    public void Run(TickInput input)
    {
        forget.ForEach(static clear => clear());
        kept.Run(input);
        Look();
    }

    void Look()
    {
        for (int slot = 0; slot < Frame.PlayerCount; slot++)
            if (Frame.GetPlayerCommand(slot) is PracticeSettingCommand command) Switches[slot] = command;
            else if (Frame.GetPlayerCommand(slot) is SettingsCommand set)
                Settings[slot] = (set.AutoAttackMode == 0 ? Settings[slot].Mode : set.AutoAttackMode,
                    set.AttackLockFixed == 0 ? Settings[slot].Lock : set.AttackLockFixed);
        (WasLent, Lent) = (Lent, WasLent);
        NoteLoans();
        foreach (var cat in Cats)
            if (!Frame.Exists(cat.Entity)) gone.Add(cat.Entity);
        Cats.RemoveAll(cat => gone.Contains(cat.Entity));
        foreach (var entity in Frame.With<PlayerData, CharacterData, Abilities>())
            if (!Cats.Exists(cat => cat.Entity == entity)) Cats.Add(new(this, entity));
        foreach (var cat in Cats) cat.See();
    }

    void NoteLoans()
    {
        Lent.Clear();
        Orphaned.Clear();
        foreach (var entity in Frame.With<ItemData>())
        {
            ref var item = ref Frame.Get<ItemData>(entity);
            if (gone.Contains(item.Owner)) Orphaned[item.Target] = entity;
            foreach (ref var effect in Frame.Open(item.Active))
                if (effect.Field == EffectData.MARK && effect.Mark.IsApply) Lent.Add(new(entity, effect.Mark.Target, effect, effect.Mark.Timer));
                else if (effect.Field == EffectData.STATS && (effect.Stats.Flags & EffectFlags.Restore) != 0 && effect.Stats.Applied)
                    Lent.Add(new(entity, item.Target, effect, LifeOf(item)));
        }
    }

    Fp LifeOf(in ItemData item)
    {
        foreach (ref var behavior in Frame.Open(item.BehaviorData))
            if (behavior.Field == BehaviorData.TIMEDDESTROY) return behavior.TimedDestroy.Timeout;
        return Fp.Max;
    }

    public Frame At(int tick) => kept.At(tick);

    /// <inheritdoc cref="KeptMatch.DiffersAgain"/>
    public string? DiffersAgain() => kept.DiffersAgain();

    /// <summary>How a hero would be after the last tick, had something about him been otherwise before it.</summary>
    public CharacterData Otherwise(EntityRef hero, Action<Frame> change) => kept.Otherwise(change).Get<CharacterData>(hero);

    /// <summary>What heroes have broken for the first time with the last tick.</summary>
    public IEnumerable<(Law Law, Cat Cat, string What)> Breaches(Law[] laws)
    {
        foreach (var cat in Cats)
            foreach (var law in laws)
                if (!cat.IsNew && law.Break(cat) is { } what && broken.Add((law, cat.Slot))) yield return (law, cat, what);
    }

    /// <summary>Hears no more.</summary>
    public void Leave() => kept.Events.Unsubscribe(this);
}
