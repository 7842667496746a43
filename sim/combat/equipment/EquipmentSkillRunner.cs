using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Number of different objects that an equipment skill spawns. The data must name them in Projectiles.
/// </summary>
[AttributeUsage(AttributeTargets.Method)]
sealed class SpawnedObjectsAttribute(int count) : Attribute
{
    public int Count => count;
}

/// <summary>
/// Runs an equipment skill for one tick. Each skill has a method with its name from <see cref="EquipSkillName"/>, in a
/// separate file.
/// </summary>
[Dispatch(typeof(EquipSkillName))]
readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>A share of 30.3 %. The game's texts round it to 30 %.</summary>
    internal static readonly Fp ThirtyPercent = Fp.FromRaw(19880);

    readonly Frame frame;
    readonly EntityRef owner;
    readonly EquipSkill skill;
    readonly ref Inventory inventory;
    readonly ref CharacterData unit;
    readonly ref CooldownBehavior cooldown;

    public EquipmentSkillRunner(Frame frame, EntityRef owner, ref Inventory inventory, EquipSkill skill,
        ref CooldownBehavior cooldown)
    {
        this.frame = frame;
        this.owner = owner;
        this.skill = skill;
        this.inventory = ref inventory;
        this.cooldown = ref cooldown;
        unit = ref frame.Get<CharacterData>(owner);
    }

    public void Run() => Run(skill.EquipSkillName);

    ref CharacterStats Stats => ref unit.BaseStats;
    Fp Health => unit.BaseStats.Health.Value;
    Fp MaxHealth => unit.BaseStats.Health.MaxValue;
    int Level => unit.Level;
    bool IsWeakVariant => skill.IsSmallPieces;

    /// <summary>Whether a skill runs for each <see cref="Hit"/> instead of once per tick.</summary>
    public static bool ReactsToHit(EquipSkillName name) => name is EquipSkillName.BreakTheArmy or EquipSkillName.Dawn
        or EquipSkillName.Dilapidated or EquipSkillName.Disabled or EquipSkillName.Echo or EquipSkillName.ElectricArc
        or EquipSkillName.Frostbite or EquipSkillName.FrozenIce or EquipSkillName.MagicWave
        or EquipSkillName.SeriouslyInjured or EquipSkillName.Storm or EquipSkillName.Torment;

    /// <summary>Whether a skill runs for each <see cref="HitTaken"/> instead of once per tick.</summary>
    public static bool ReactsToHitTaken(EquipSkillName name) => name is EquipSkillName.BingXin
        or EquipSkillName.ColdIron or EquipSkillName.ThistlesAndThorns or EquipSkillName.TurnOverThorn
        or EquipSkillName.WarriorGuard;

    /// <summary>
    /// A hit that the owner has dealt in this tick. Only skills for which <see cref="ReactsToHit"/> is true have it.
    /// </summary>
    ref DamageInfo Hit => ref inventory.CauseDamage;

    /// <summary>A hit that the owner has taken in this tick. All skills have the last one.</summary>
    ref DamageInfo HitTaken => ref inventory.SufferDamage;

    bool IsBasicHit => Hit is { IsEnabled: true, IsOrdinaryAttack: true };
    bool IsSkillHit => Hit is { IsEnabled: true, IsOrdinaryAttack: false };

    /// <summary>The unit that the owner hit, or null.</summary>
    CharacterData* Victim => frame.Find<CharacterData>(Hit.Target);

    bool HasHitHero => Hit.IsEnabled && Victim != null && Victim->Type == UnitType.Hero;

    EntityRef Spawn(int index, EntityRef target)
    {
        if (index >= skill.Projectiles.Count) return EntityRef.None;
        return Inventory.TryInstantiateProjectile(frame, owner, target, skill.Projectiles[index]);
    }

    void SpawnAll(EntityRef target)
    {
        for (int i = 0; i < skill.Projectiles.Count; i++) Spawn(i, target);
    }

    /// <summary>Spawns all objects and sets the amount of each. Negative: damage, positive: healing.</summary>
    void SpawnAll(EntityRef target, Fp amount)
    {
        for (int i = 0; i < skill.Projectiles.Count; i++)
        {
            bool hasEffects = Spawn(i, target, amount);
            if (!hasEffects) return;
        }
    }

    /// <summary>
    /// Spawns an object and sets its amount. Negative: damage, positive: healing. Returns false if the object has no
    /// effects.
    /// </summary>
    bool Spawn(int index, EntityRef target, Fp amount)
    {
        var spawned = Spawn(index, target);
        var item = frame.Find<ItemData>(spawned);
        if (item == null || item->Active.IsNone) return false;
        item->SetDamage(frame, amount);
        return true;
    }

    /// <summary>Spawns all objects and sets how long each lasts.</summary>
    void SpawnAllFor(EntityRef target, Fp seconds)
    {
        for (int i = 0; i < skill.Projectiles.Count; i++)
        {
            var spawned = Spawn(i, target);
            var item = frame.Find<ItemData>(spawned);
            if (item == null || item->BehaviorData.IsNone) return;
            item->SetLifetime(frame, seconds);
        }
    }

    /// <summary>
    /// Charges the next basic attack with additional damage, and starts the skill's cooldown. Charges of different
    /// types add up.
    /// </summary>
    ref StrikeHardData Charge(StrikeHardType type, int projectile)
    {
        cooldown.Reset();
        ref var charge = ref inventory.Charge(type);
        charge = new() { Type = type, FrameNumber = frame.Tick, Prototype = skill.Projectiles[projectile] };
        return ref charge;
    }

    /// <summary>Returns the damage that the owner has taken during the last seconds, as a negative number.</summary>
    Fp GetDamageTaken(Fp seconds, bool physicalOnly)
    {
        Fp sum = 0;
        Fp minTick = frame.Tick - frame.TicksOf(seconds);
        foreach (ref var hit in frame.Open(inventory.SufferDamages))
            if (hit.FrameNumber > minTick && (!physicalOnly || hit.DamageType == DamageType.Physical))
                sum += hit.Amount;
        return sum;
    }

    bool IsEnemy(EntityRef other)
    {
        var enemy = frame.Find<CharacterData>(other);
        return enemy != null && other != owner && enemy->TeamID != unit.TeamID;
    }
}
