using Velmora.Engine;

namespace Velmora.Sim;

// Starting stats of heroes, and what units gain with each level and over time.
public unsafe partial struct CharacterData
{
    /// <summary>The highest level. Levels count from 0.</summary>
    public const int MaxLevel = 14;

    /// <summary>Gold at the start of the match.</summary>
    const int StartCoins = 300;

    /// <summary>Match time in seconds from which units gain gold and experience every second.</summary>
    const int IncomeStart = 15;

    static ReadOnlySpan<short> XPOfLevel => [159, 297, 454, 535, 615, 658, 706, 756, 808, 866, 930, 1000, 1080, 1200];

    /// <summary>
    /// Match times in seconds. Units gain 2 points of experience per second, and one more from each of these times on.
    /// </summary>
    static ReadOnlySpan<short> IncomeSteps => [60, 240, 420, 600, 780, 960];

    /// <summary>Sets the starting gold, the default stats and their limits.</summary>
    public void Init(Frame frame, int slot)
    {
        ref var stats = ref BaseStats;
        Coins = StartCoins;
        TotalCoins = StartCoins;
        if (stats.CriticalHitEffectMax.Value == 0) stats.CriticalHitEffectMax.Value = 2;
        if (stats.CriticalHitEffectMin.Value == 0) stats.CriticalHitEffectMin.Value = 2;
        stats.CriticalHitEffectMax.MaxValue = (Fp)2.5;
        stats.CriticalHitEffectMin.MaxValue = (Fp)2.5;
        stats.CriticalHitProbability.MaxValue = 1;
        stats.MagicBloodSucking.MaxValue = 1;
        stats.PhysicalBloodSucking.MaxValue = 1;
        stats.TreatmentEffectBonus.MaxValue = 1;
        stats.DamageBonus.MaxValue = 1;
        stats.DamageReduction.MaxValue = 1;
        stats.NoCriticalHit.MaxValue = 1;
        stats.NoEquipmentEffect.MaxValue = 1;
        stats.PhysicalImmunity.MaxValue = 1;
        stats.MagicImmunity.MaxValue = 1;
        stats.TrueImmunity.MaxValue = 1;
        stats.Shield.MaxValue = 10000;
        stats.CDReduction.MaxValue = RuntimeConfig.MaxCooldownReduction;
        MinSpeed = (Fp)0.75;
        if (Type == UnitType.Hero) InheritAttributeBonus(frame, slot);
    }

    /// <summary>Adds the bonuses of the player's heirlooms for one level: a fifteenth of their total.</summary>
    /// <param name="levels">number of levels to add at once; a negative number removes them</param>
    public void InheritAttributeBonus(Frame frame, int slot, int levels = 1)
    {
        if (frame.GetPlayerData(slot) is not { } player) return;
        ref var stats = ref BaseStats;
        GrowHealth(Share(player.MaxHealth));
        stats.HealthRegen.Value += Share(player.HealthRegen);
        // Damage stats are negative, heirloom totals positive.
        stats.PhysicalDamage.Value -= Share(player.PhysicalDamage);
        stats.MagicDamage.Value -= Share(player.MagicDamage);
        stats.PhysicalResistance.Value += Share(player.PhysicalResistance);
        stats.MagicResistance.Value += Share(player.MagicResistance);
        stats.Speed.Value += Share(player.Speed / 100);
        stats.AttackSpeedAddition.Value += Share(player.AttackSpeedAddition / 100);
        stats.CDReduction.Value += Share(player.CDReduction / 100);
        stats.PhysicalPierceThrough.Value += Share(player.PhysicalPierceThrough);
        stats.MagicPierceThrough.Value += Share(player.MagicPierceThrough);
        stats.CriticalHitProbability.Value += Share(player.CriticalHitProbability / 100);
        stats.CriticalHitEffectMin.Value += Share(player.CriticalHitEffect);
        stats.PhysicalBloodSucking.Value += Share(player.PhysicalBloodSucking / 100);
        stats.MagicBloodSucking.Value += Share(player.MagicBloodSucking / 100);

        Fp Share(Fp total) => total / (MaxLevel + 1) * levels;
    }

    void GrowHealth(Fp increase)
    {
        ref var health = ref BaseStats.Health;
        health.MaxValue += increase;
        if (health.ModifiedValue > 0) health.Value = FpMath.Min(health.Value + increase, health.MaxValue);
    }

    /// <summary>Returns the experience needed to get from the previous level to this one.</summary>
    public readonly Fp GetLevelXP(int level)
    {
        if (Type is UnitType.Tower or UnitType.Base) return level > 4 ? 500 : 250;
        return level is >= 1 and <= MaxLevel ? XPOfLevel[level - 1] : XPOfLevel[^1];
    }

    /// <summary>
    /// Adds experience and gold. A unit can gain one level at a time. Further experience counts towards the next level.
    /// </summary>
    public void AddXPAndCoin(Frame frame, EntityRef entity, Fp xp, Fp coins)
    {
        Coins += coins;
        TotalCoins += coins;

        Fp requiredXP = GetLevelXP(Level + 1);
        if (Level >= MaxLevel && XP == requiredXP) return;
        XP += xp;
        if (XP < requiredXP) return;
        if (Level == MaxLevel)
        {
            XP = requiredXP;
            return;
        }
        XP -= requiredXP;
        Level++;
        LevelXP = GetLevelXP(Level + 1);
        if (frame.IsTutorial && Type == UnitType.Hero && TeamID == 1)
        {
            Level = 0;   // the enemy hero of the tutorial never levels up
            XP += requiredXP;
            return;
        }
        LevelUp(frame, entity);
    }

    void LevelUp(Frame frame, EntityRef entity)
    {
        GrowHealth(LevelUpStats.HealthAdd);
        Grow(ref BaseStats.BaseDamage, LevelUpStats.BaseDamageAdd);
        Grow(ref BaseStats.PhysicalResistance, LevelUpStats.PhysicalResistanceAdd);
        Grow(ref BaseStats.MagicResistance, LevelUpStats.MagicResistanceAdd);
        if (Type != UnitType.Hero) return;

        var player = frame.Find<PlayerData>(entity);
        if (player != null) InheritAttributeBonus(frame, player->Player.Slot);
        var inventory = frame.Find<Inventory>(entity);
        if (inventory != null) inventory->RecalculateCappedStats(frame, ref BaseStats);
        new SkillObject { Target = entity, Owner = entity }.Spawn(frame, frame.Config.Lvlup);
        frame.Events.PlayCommonSfx(entity, CommonSfxType.LvlUp);
    }

    static void Grow(ref StatsData stat, Fp increase)
    {
        stat.MaxValue += increase;
        stat.Value += increase;
    }

    /// <summary>
    /// Gives living units some experience and gold each second. Buildings and minions can reach new levels by this,
    /// too.
    /// </summary>
    public void GainedCoinsAndXPOverTime(Frame frame, EntityRef entity)
    {
        Fp time = frame.Global.GameTime;
        if (time <= IncomeStart) return;
        XPGainedTime += frame.DeltaTime;
        if (XPGainedTime <= 1) return;
        XPGainedTime = 0;

        int xp = 2;
        foreach (short stepTime in IncomeSteps)
            if (time >= stepTime) xp++;
        AddXPAndCoin(frame, entity, xp, time < 300 ? 5 : 10);
    }
}
