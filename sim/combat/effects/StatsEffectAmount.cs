using Velmora.Engine;

namespace Velmora.Sim;

// Calculates how much the effect changes the stat. This happens once, when the skill object is created.
public unsafe partial struct StatsEffect
{
    /// <summary>Match time in seconds until which buildings take half damage.</summary>
    static readonly Fp EarlyGame = 150;

    /// <summary>Maximum number of hits in a row that increase a tower's damage.</summary>
    const int MaxHitsInARow = 9;

    /// <summary>Additional damage of minions whose team has more towers than the enemy.</summary>
    const int TowerLeadDamage = 100;

    /// <param name="level">number of levels above the first</param>
    /// <param name="baseDamage">base damage of the owner; negative, like all damage</param>
    public void Init(Frame frame, EntityRef owner, EntityRef target, int level, Fp baseDamage, bool isOrdinaryAttack)
    {
        switch (Type)
        {
            case StatsType.Health when Value <= 0:
                InitDamage(frame, ref frame.Get<CharacterData>(owner), target, level, baseDamage, isOrdinaryAttack);
                break;
            case StatsType.Health:
                Value += level * AddPerLevel + HealBonus(frame.Get<CharacterData>(owner).BaseStats, baseDamage);
                break;
            case StatsType.Shield or StatsType.PhysicalResistance or StatsType.MagicResistance
                or StatsType.DamageReduction:
                Value += level * AddPerLevel;
                break;
        }
    }

    void InitDamage(Frame frame, ref CharacterData owner, EntityRef target, int level, Fp baseDamage,
        bool isOrdinaryAttack)
    {
        var victim = frame.Find<CharacterData>(target);
        if (owner.Type is UnitType.Tower or UnitType.Base && frame.Exists(target))
        {
            if (victim != null) InitTowerHit(ref owner, target, victim->Type, level, baseDamage);
        }
        else
        {
            if (owner.Type == UnitType.Minion)
            {
                Value += baseDamage;
                if (HasTowerLead(frame, owner.TeamID)) Value -= TowerLeadDamage;
            }
            Value += level * AddPerLevel;
        }

        if (owner.Type == UnitType.Hero) AddAttributeBonus(owner.BaseStats, baseDamage, isOrdinaryAttack);
        var bonus = owner.BaseStats.DamageBonus.ModifiedViewValue;
        if (isOrdinaryAttack && bonus != 0) Value += Value * bonus;
        if (victim != null) ProtectBuildings(frame, victim->Type, victim->TeamID);
    }

    static bool HasTowerLead(Frame frame, int team)
    {
        if (team is not (0 or 1)) return false;
        ref var match = ref frame.Global;
        return match.Towers(team) > match.Towers(Globals.GetOpposingTeam(team));
    }

    /// <summary>Increases a tower's damage with each hit in a row on the same hero.</summary>
    void InitTowerHit(ref CharacterData tower, EntityRef target, UnitType victimType, int level, Fp baseDamage)
    {
        if (victimType == UnitType.Hero)
        {
            if (tower.TagTarget != target)
            {
                tower.TagTarget = target;
                tower.TagCount = 0;
            }
            else if (tower.TagCount < MaxHitsInARow) tower.TagCount++;
            var hit = Value + baseDamage + level * AddPerLevel;
            Value = hit + tower.TagCount * (hit * Fp.Half);
            return;
        }
        // Minions take the damage that the building deals at its first level.
        if (victimType == UnitType.Minion) Value += baseDamage - level * tower.LevelUpStats.BaseDamageAdd;
        tower.TagTarget = EntityRef.None;
        tower.TagCount = 0;
    }

    void AddAttributeBonus(in CharacterStats owner, Fp baseDamage, bool isOrdinaryAttack)
    {
        var physical = baseDamage + owner.PhysicalDamage.ModifiedViewValue;
        var magic = owner.MagicDamage.ModifiedViewValue;
        switch (AttributeBonus.Field)
        {
            case Sim.AttributeBonus.MAGIC:
                Value += RatioOrOne(AttributeBonus.Magic.Value) * magic;
                if (DamageType == DamageType.Physical && isOrdinaryAttack) Value += physical;
                break;
            case Sim.AttributeBonus.PHYSICAL:
                Value += RatioOrOne(AttributeBonus.Physical.Value) * physical;
                break;
            case Sim.AttributeBonus.PHYSICALMAGIC:
                Value += RatioOrOne(AttributeBonus.PhysicalMagic.PhysicalValue) * physical;
                Value += RatioOrOne(AttributeBonus.PhysicalMagic.MagicValue) * magic;
                break;
            case Sim.AttributeBonus.MAXHEALTH:
                Value -= RatioOrOne(AttributeBonus.MaxHealth.Value) * owner.Health.MaxValue;
                break;
            case Sim.AttributeBonus.TARGETHASLOSTHEALTH:
                var lostHealth = owner.Health.MaxValue - owner.Health.Value;
                Value -= RatioOrOne(AttributeBonus.TargetHasLostHealth.Value) * lostHealth;
                break;
        }
    }

    Fp HealBonus(in CharacterStats owner, Fp baseDamage) => AttributeBonus.Field switch
    {
        Sim.AttributeBonus.PHYSICAL =>
            -(RatioOrOne(AttributeBonus.Physical.Value) * (baseDamage + owner.PhysicalDamage.ModifiedViewValue)),
        Sim.AttributeBonus.TARGETHASLOSTHEALTH =>
            RatioOrOne(AttributeBonus.TargetHasLostHealth.Value) * (owner.Health.MaxValue - owner.Health.Value),
        _ => 0,
    };

    /// <summary>Returns a ratio from the data. If it isn't set, returns 1.</summary>
    static Fp RatioOrOne(Fp value) => value <= 0 ? 1 : value;

    /// <summary>Reduces the damage to buildings early in the match, and after their team has lost a tower.</summary>
    void ProtectBuildings(Frame frame, UnitType type, int team)
    {
        if (type is not (UnitType.Tower or UnitType.Base)) return;
        ref var match = ref frame.Global;
        if (match.GameTime < EarlyGame) Value *= Fp.Half;
        Fp protection = type == UnitType.Base ? match.BaseProtection(team) : match.TowerProtection(team);
        if (protection > 0) Value *= Fp.Half;
    }
}
