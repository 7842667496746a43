using Velmora.Engine;

namespace Velmora.Sim.Tests;

/// <summary>A hero with abilities, an enemy to hit, and a log of what happens in which tick.</summary>
public sealed unsafe class Timeline : IDisposable
{
    readonly List<string> lines = [];
    readonly Prototypes prototypes;
    readonly int startTick, initialErrorCount = Log.ErrorCount;

    public Timeline(Fp distance)
    {
        Arena = new();
        Hero = Arena.AddHero(0);
        Opponent = Arena.AddHero(1, distance);
        foreach (var unit in new[] { Hero, Opponent })
            Arena.Frame.Open(Arena.Frame.Get<Abilities>(unit).Abilitys).Clear();
        ref var input = ref Arena.Unit(Hero).InputInfo;
        input.Skill1Level = input.Skill2Level = input.Skill3Level = 1;
        prototypes = new(Arena.Frame.Assets);
        Blow = AddBlow("blow", 10);
        Arena.Events.Subscribe<EventAbilityTriggered>(this,
            e => AddLine(e.Type == AbilityType.None ? "cut" : $"cast {e.Type}"));
        Arena.Events.Subscribe<EventChangesCD>(this, e => AddLine($"fire {e.Type} {e.CD.ToDouble():0.##}"));
        Arena.Events.Subscribe<EventChangesHealth>(this, e => AddLine($"hit {-e.Amount.ToDouble():0.##}"));
        startTick = Arena.Frame.Tick;
    }

    public Arena Arena { get; }
    public EntityRef Hero { get; }
    public EntityRef Opponent { get; }
    public AssetRef<EntityPrototype> Blow { get; }

    /// <summary>
    /// The log, as "tick event; …". Ticks count from the start of the timeline. The event "cut" says that an animation
    /// was shortened.
    /// </summary>
    public override string ToString() => string.Join("; ", lines);

    /// <summary>Defines a skill object that hits its target at once.</summary>
    public AssetRef<EntityPrototype> AddBlow(string name, int damage) => prototypes.Add(name, $$"""
        { "Transform2D": {}, "ItemData": {
          "BehaviorData": [
            { "FOLLOW": { "Conditions": "Snap" } },
            { "APPLYWHENCLOSE": { "Distance": 1, "Conditions": "Destroy" } }],
          "Active": [{ "STATS": { "Value": {{-damage}} } }] } }
        """);

    /// <summary>Defines a skill object that stays for ten seconds.</summary>
    public AssetRef<EntityPrototype> AddGlow() => prototypes.Add("glow", """
        { "Transform2D": {}, "ItemData": { "BehaviorData": [{ "TIMEDDESTROY": { "Timeout": 10 } }] } }
        """);

    public ref Abilities Abilities => ref Arena.Frame.Get<Abilities>(Hero);

    void AddLine(string text) => lines.Add($"{Arena.Frame.Tick - startTick} {text}");

    public void Add(Ability ability, in SkillShot shot)
    {
        ability.Data.SkillShot = shot;
        Add(ability);
    }

    public void Add(Ability ability, in RangeSkill area)
    {
        ability.Data.RangeSkill = area;
        Add(ability);
    }

    void Add(in Ability ability)
    {
        ref var addedAbility = ref Arena.Frame.Open(Abilities.Abilitys).Add(ability);
        if (addedAbility.ProjectilePrototype.IsNone) addedAbility.ProjectilePrototype = Blow;
    }

    public ref Ability this[AbilityType type] => ref *Abilities.GetAbility(Arena.Frame, type);

    /// <summary>Requests a cast. Without a direction and a position, the ability aims by itself.</summary>
    public void Press(AbilityType type, FpVec2 direction = default, FpVec2 position = default) =>
        this[type].SetInputData(Arena.Frame, direction, Hero, EntityRef.None, 0, position);

    public void Dispose()
    {
        Arena.Dispose();
        Assert.Equal(initialErrorCount, Log.ErrorCount);
    }
}
