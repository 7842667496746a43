/*
 * Carries out one equipment skill for its owner in one tick. The constructor binds the owner's
 * data, then Run selects the skill's method by name. These methods take no arguments: they read
 * the hits dealt and taken through the properties, and act through the shared helpers that spawn
 * objects, charge a basic attack or sum up recent damage. Inventory, unit and timer are held by
 * reference, so changes reach the game state at once and need no writing back.
 */
using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>
/// One equipment skill at work in one tick. Each has its rule in a file of its own, named after it.
/// </summary>
readonly unsafe ref partial struct EquipRun
{
    /// <summary>The share that the texts round to 30 %.</summary>
    internal static readonly Fp Third = Fp.FromRaw(19880);

    readonly Frame frame;
    readonly EntityRef owner;
    readonly EquipSkill skill;
    /// <summary>
    /// Readonly only fixes which object the reference points to. The skills can still write to the
    /// inventory, and likewise to the unit and the timer.
    /// </summary>
    readonly ref Inventory inventory;
    readonly ref CharacterData unit;
    readonly ref CooldownBehavior timer;

    /// <summary>
    /// The owner must have CharacterData, because it is bound by reference here without a null
    /// check.
    /// </summary>
    public EquipRun(Frame frame, EntityRef owner, ref Inventory inventory, EquipSkill skill, ref CooldownBehavior timer)
    {
        this.frame = frame;
        this.owner = owner;
        this.skill = skill;
        this.inventory = ref inventory;
        this.timer = ref timer;
        unit = ref frame.Get<CharacterData>(owner);
    }

    public void Run()
    {
        // A name without a case does nothing and raises no error, so a new skill needs an entry
        // here besides its method. The timer is not looked at here.
        switch (skill.EquipSkillName)
        {
            case EquipSkillName.Dilapidated: Dilapidated(); break;
            case EquipSkillName.Cut: Cut(); break;
            case EquipSkillName.Disabled: Disabled(); break;
            case EquipSkillName.Reincarnation: Reincarnation(); break;
            case EquipSkillName.EndlessBlade: EndlessBlade(); break;
            case EquipSkillName.ElectricArc: ElectricArc(); break;
            case EquipSkillName.BreakTheArmy: BreakTheArmy(); break;
            case EquipSkillName.RewardForBravery: RewardForBravery(); break;
            case EquipSkillName.Guard: Guard(); break;
            case EquipSkillName.VirtualUnableStaff: VirtualUnableStaff(); break;
            case EquipSkillName.Ruin: Ruin(); break;
            case EquipSkillName.Echo: Echo(); break;
            case EquipSkillName.Engrave: Engrave(); break;
            case EquipSkillName.Bloodthirsty: Bloodthirsty(); break;
            case EquipSkillName.ColdIron: ColdIron(); break;
            case EquipSkillName.Ancestry: Ancestry(); break;
            case EquipSkillName.DenseFog: DenseFog(); break;
            case EquipSkillName.ResistTheDevil: ResistTheDevil(); break;
            case EquipSkillName.BingXin: BingXin(); break;
            case EquipSkillName.Fearless: Fearless(); break;
            case EquipSkillName.Recovery: Recovery(); break;
            case EquipSkillName.ThistlesAndThorns: ThistlesAndThorns(); break;
            case EquipSkillName.TurnOverThorn: TurnOverThorn(); break;
            case EquipSkillName.ArmorBreaking: ArmorBreaking(); break;
            case EquipSkillName.DarkCurtain: DarkCurtain(); break;
            case EquipSkillName.SeriouslyInjured: SeriouslyInjured(); break;
            case EquipSkillName.StrikeHard: StrikeHard(); break;
            case EquipSkillName.Storm: Storm(); break;
            case EquipSkillName.BreakTheDevil: BreakTheDevil(); break;
            case EquipSkillName.DawnArmorBreaking: DawnArmorBreaking(); break;
            case EquipSkillName.Dawn: Dawn(); break;
            case EquipSkillName.MagicShield: MagicShield(); break;
            case EquipSkillName.FrozenIce: FrozenIce(); break;
            case EquipSkillName.Frostbite: Frostbite(); break;
            case EquipSkillName.Torment: Torment(); break;
            case EquipSkillName.MagicStrikeHard: MagicStrikeHard(); break;
            case EquipSkillName.Twilight: Twilight(); break;
            case EquipSkillName.FireOfRetribution: FireOfRetribution(); break;
            case EquipSkillName.WarriorStrikeHard: WarriorStrikeHard(); break;
            case EquipSkillName.WarriorGuard: WarriorGuard(); break;
            case EquipSkillName.DivineAction: DivineAction(); break;
            case EquipSkillName.ShadowForbearance: ShadowForbearance(); break;
            case EquipSkillName.Resistance: Resistance(); break;
            case EquipSkillName.CalmBoots: CalmBoots(); break;
            case EquipSkillName.MagicWave: MagicWave(); break;
            case EquipSkillName.BreakMagic: BreakMagic(); break;
        }
    }

    /// <summary>
    /// Stats is a reference that skills can write through. Health and MaxHealth are read anew at
    /// each use, so they show changes made earlier in the same run.
    /// </summary>
    ref CharacterStats Stats => ref unit.BaseStats;
    Fp Health => unit.BaseStats.Health.Value;
    Fp MaxHealth => unit.BaseStats.Health.MaxValue;
    int Level => unit.Level;
    bool IsSmall => skill.IsSmallPieces;

    /// <summary>What the owner hit in this tick, and what hit him.</summary>
    ref DamageInfo Hit => ref inventory.CauseDamage;
    ref DamageInfo Taken => ref inventory.SufferDamage;

    /// <summary>
    /// Without an enabled hit both this and IsSkillHit are false, so the negation of one does not
    /// imply the other.
    /// </summary>
    bool IsBasicHit => Hit is { IsEnabled: true, IsOrdinaryAttack: true };
    bool IsSkillHit => Hit is { IsEnabled: true, IsOrdinaryAttack: false };

    /// <summary>The unit that the owner hit, or null.</summary>
    CharacterData* Victim => frame.Find<CharacterData>(Hit.Target);

    bool HasHitHero => Hit.IsEnabled && Victim != null && Victim->Type == UnitType.Hero;

    /// <summary>
    /// A number past the end of the list gives EntityRef.None instead of failing. With two
    /// projectiles, 2 spawns nothing.
    /// </summary>
    EntityRef Spawn(int number, EntityRef target) =>
        number < skill.Projectiles.Count ? Inventory.TryInstantiateProjectile(frame, owner, target, skill.Projectiles[number]) : EntityRef.None;

    /// <summary>
    /// Results are ignored, so one failed spawn does not keep the others from appearing, unlike in
    /// the overload with an amount.
    /// </summary>
    void SpawnAll(EntityRef target)
    {
        for (int i = 0; i < skill.Projectiles.Count; i++) Spawn(i, target);
    }

    /// <summary>Spawns all objects and sets what each does: damage when negative, healing when positive.</summary>
    void SpawnAll(EntityRef target, Fp amount)
    {
        // Stops at the first object that can't take the amount. If the second of three has no
        // Active data, the first keeps its amount, the second stays without one and the third is
        // not spawned.
        for (int i = 0; i < skill.Projectiles.Count; i++)
            if (!Spawn(i, target, amount)) return;
    }

    /// <summary>False when there is no object to set an amount in: the skill then does nothing more.</summary>
    bool Spawn(int number, EntityRef target, Fp amount)
    {
        // The amount is stored in the spawned object's own data, so the object must exist first.
        // The null check below covers a spawn that produced nothing.
        var item = frame.Find<ItemData>(Spawn(number, target));
        if (item == null || item->Active.IsNone) return false;
        item->SetDamage(frame, amount);
        return true;
    }

    /// <summary>Spawns all objects and sets how long each lasts.</summary>
    void SpawnAllFor(EntityRef target, Fp seconds)
    {
        for (int i = 0; i < skill.Projectiles.Count; i++)
        {
            var item = frame.Find<ItemData>(Spawn(i, target));
            // The life needs BehaviorData, whereas an amount needs Active. An object without it
            // stays spawned, but its life is not set and the remaining ones are skipped.
            if (item == null || item->BehaviorData.IsNone) return;
            item->SetLife(frame, seconds);
        }
    }

    /// <summary>Charges the next basic attack, in place of what charged it before.</summary>
    void Charge(StrikeHardType type, int projectile)
    {
        timer.Reset();
        // The index is not checked here as it is in Spawn, so the skill's data must contain this
        // projectile. There is a single charge for all types, and assigning a new value also
        // clears the fields not named here.
        inventory.StrikeHard = new() { Type = type, FrameNumber = frame.Tick, Prototype = skill.Projectiles[projectile] };
    }

    /// <summary>All damage taken in the last seconds (a negative sum).</summary>
    Fp TakenSince(Fp seconds, bool physicalOnly)
    {
        // The limit itself is excluded. At tick 100 with a span of 30 ticks, since is 70 and hits
        // from ticks 71 to 100 count. Early in a match it can be negative, which lets all recorded
        // hits in.
        Fp sum = 0, since = frame.Tick - frame.TicksOf(seconds);
        foreach (ref var hit in frame.Open(inventory.SufferDamages))
            if (hit.FrameNumber > since && (!physicalOnly || hit.DamageType == DamageType.Physical)) sum += hit.Amount;
        // With no matching hits this is 0. Skills that need a positive amount must negate it.
        return sum;
    }

    bool IsEnemy(EntityRef other)
    {
        var enemy = frame.Find<CharacterData>(other);
        // An entity without CharacterData is no enemy, and neither is the owner. Any other team
        // counts as hostile, whatever the type of the unit.
        return enemy != null && other != owner && enemy->TeamID != unit.TeamID;
    }
}
