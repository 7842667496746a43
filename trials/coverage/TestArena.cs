using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>An empty map with two heroes, on which cases test equipment and passives.</summary>
sealed unsafe class TestArena : IDisposable
{
    /// <summary>Ticks until hits take a change of equipment, passives or health into account.</summary>
    public const int SetupTicks = 2;

    static readonly FpVec2 Middle = new(-11, 5);

    readonly TickInput input = new();

    /// <param name="passive">type of passive that the hero must have; 0 means none</param>
    /// <param name="wearer">hero to use; null means the first one that fits</param>
    public TestArena(Content content, bool isRanged = false, int passive = 0, HeroInfo? wearer = null)
    {
        Content = content;
        var config = content.NewConfig();
        config.MatchModeType = MatchModeType.Practice;
        config.TotalField = 1;   // Opponents stop buying early in a player's first match.
        Frame = new MatchSetup(new MatchRules(), content.Assets, config, PlayerCount: 2, Seed: 1).FirstFrame();
        foreach (var entity in Frame.All()) Frame.Destroy(entity);
        Frame.Disable<LobbySystem>();
        Frame.Enable<GameplaySystems>();
        Frame.Global.Status = GamePlayStatus.Game;
        Wearer = AddHero(0, hero =>
        {
            if (wearer != null) return Frame.Get<View>(hero).Prototype.Id == wearer.Prototype.Id;
            return passive == 0 ? Inventory.IsRemoteHero(Frame, hero) == isRanged : GetPassive(hero) == passive;
        });
        Dummy = AddHero(1, hero => GetPassive(hero) == PassiveAbilityData.REACTIVEARMOR);
        foreach (var hero in new[] { Wearer, Dummy })
            if (GetPassive(hero) != passive) Frame.Remove<PassiveAbility>(hero);
        Run(SetupTicks);
    }

    public Content Content { get; }
    public Frame Frame { get; }

    /// <summary>Measures how long things last; null if that isn't needed.</summary>
    public Measures? Measures { get; init; }

    /// <summary>
    /// The hero with the equipment or passive: level 10, 5000 health, speed 4, 350 physical and 400 magic attack.
    /// </summary>
    public EntityRef Wearer { get; }

    /// <summary>An enemy with 5000 health, speed 4 and no resistance, one unit away.</summary>
    public EntityRef Dummy { get; }

    public ref CharacterData this[EntityRef unit] => ref Frame.Get<CharacterData>(unit);
    public ref CharacterStats Stats => ref this[Wearer].BaseStats;
    public ref CharacterStats DummyStats => ref this[Dummy].BaseStats;

    public void Run(int ticks = 1)
    {
        for (int i = 0; i < ticks; i++)
        {
            Frame.Step(input, verified: true);
            Measures?.Record(Frame);
        }
    }

    public void RunSeconds(double seconds) => Run((int)Math.Round(seconds * MatchPlan.TickRate));

    int GetPassive(EntityRef hero) => Frame.Get<PassiveAbility>(hero).Passive.Field;

    /// <summary>Creates the first hero that meets a condition.</summary>
    EntityRef AddHero(int slot, Func<EntityRef, bool> condition)
    {
        EntityRef entity = default;
        foreach (var hero in Content.Heroes)
        {
            entity = Frame.Create(hero.Prototype);
            if (condition(entity)) break;
            Frame.Destroy(entity);
        }
        Frame.Remove<AiConfig>(entity);
        Frame.Get<PlayerData>(entity).Player = PlayerRef.Of(slot);
        Frame.Get<Transform2D>(entity).Position = Middle + new FpVec2(slot, 0);
        this[entity].Init(Frame, slot);
        this[entity].TeamID = slot;
        this[entity].Level = 9;                         // levels count from 0
        SetStats(entity);
        return entity;
    }

    /// <summary>Gives a unit fixed stats, regardless of its equipment.</summary>
    void SetStats(EntityRef unit)
    {
        ref var stats = ref this[unit].BaseStats;
        stats.Health = new() { Value = 5000, MaxValue = 5000 };
        stats.Speed = new() { Value = 4, MaxValue = 10 };
        stats.BaseDamage = new() { Value = -250 };
        stats.PhysicalDamage = new() { Value = -100 };
        stats.MagicDamage = new() { Value = -400 };
        stats.Shield = new() { MaxValue = 10000 };
        stats.HealthRegen = default;
        stats.PhysicalResistance = default;
        stats.MagicResistance = default;
        stats.CriticalHitEffectMin = new() { Value = 2, MaxValue = (Fp)2.5 };
        stats.CriticalHitEffectMax = new() { Value = 2, MaxValue = (Fp)2.5 };
    }

    /// <summary>Buys a piece of equipment, and switches off the given skill.</summary>
    public void Equip(int commodity, EquipSkillName? disabledSkill)
    {
        Buy(commodity);
        DisableSkills(commodity, skill => skill == disabledSkill);
        SetStats(Wearer);
        Run(SetupTicks);
    }

    /// <summary>Buys a piece of equipment for its stats alone, and switches off all its skills.</summary>
    public void EquipWithoutSkills(int commodity)
    {
        Buy(commodity);
        DisableSkills(commodity, static _ => true);
        Run();
    }

    public void Buy(int commodity)
    {
        this[Wearer].Coins = 10000;
        InventorySystem.PurchaseOrSell(Frame, PlayerRef.Of(0), purchase: true, sell: false, commodity, slot: 0);
    }

    public bool HasCommodity(int commodity) =>
        InventorySystem.IndexOf(Frame.Open(Frame.Get<Inventory>(Wearer).Items), commodity) >= 0;

    void DisableSkills(int commodity, Func<EquipSkillName, bool> condition)
    {
        const int EndlessCooldown = 1000;
        var items = Frame.Open(Frame.Get<Inventory>(Wearer).Items);
        var cooldowns = Frame.Open(items[InventorySystem.IndexOf(items, commodity)].AbilityCds);
        var skills = InventorySystem.GetCommodityInfo(Frame, commodity)!.EquipSkills;
        for (int i = 0; i < skills.Count; i++)
            if (condition(skills[i].EquipSkillName)) cooldowns[i].Time = EndlessCooldown;
    }

    /// <summary>Damages or heals a unit, and runs the match so that other effects can react.</summary>
    /// <returns>health that the unit has lost after the given number of ticks</returns>
    public Fp Hit(EntityRef attacker, EntityRef target, int damage, bool isBasic = false,
        DamageType type = DamageType.None, bool isCritical = false, int ticks = 15)
    {
        Fp oldHealth = this[target].BaseStats.Health.Value;
        var hit = new SkillObject
        {
            Target = target, Owner = attacker, IsOrdinaryAttack = isBasic, Damage = -damage,
            Position = Frame.Get<Transform2D>(target).Position
        };
        var skillObject = hit.Spawn(Frame, new(AssetId.Of("equipment/hit_true")));
        foreach (ref var effect in Frame.Open(Frame.Get<ItemData>(skillObject).Active))
        {
            effect.Stats.DamageType = type;
            if (isCritical) effect.Stats.TriggerEffect |= TriggerEffect.CriticalHit;
        }
        Run(ticks);
        return oldHealth - this[target].BaseStats.Health.Value;
    }

    public Fp HitDummy(int damage, bool isBasic = false, DamageType type = DamageType.None, bool isCritical = false,
        int ticks = 15) =>
        Hit(Wearer, Dummy, damage, isBasic, type, isCritical, ticks);

    /// <summary>Lets the dummy hit the hero.</summary>
    public Fp HitWearer(int damage, DamageType type = DamageType.None, int ticks = 15, bool isBasic = false) =>
        Hit(Dummy, Wearer, damage, isBasic, type, ticks: ticks);

    /// <summary>Creates an enemy minion that doesn't fight.</summary>
    public EntityRef AddMinion(int x, int y)
    {
        var entity = Frame.Create(new AssetRef<EntityPrototype>(AssetId.Of("map/soldier")));
        Frame.Get<Transform2D>(entity).Position = Middle + new FpVec2(x, y);
        this[entity].TeamID = 1;
        Frame.Remove<Abilities>(entity);
        SetStats(entity);
        Run();
        return entity;
    }

    public void Dispose() => Frame.Dispose();
}
