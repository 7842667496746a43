/*
 * Sets up an arena whose heroes carry everything that bot code reads: a state machine, a damage
 * table and abilities with known ranges. The constructor registers the shared assets under fixed
 * names, and AddHero refers to them by the same names, so both must change together. The state
 * machine has a single idle state, which lets tests call actions themselves. SetSkill adjusts
 * abilities afterwards, and RemoveEvents reads what the state machine was told.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests;

/// <summary>Base class with heroes that bots can control, and a table of their damage.</summary>
public abstract class BotTestBase : IDisposable
{
    /// <summary>
    /// The position in this array is the number of the event's bit in OccurredEvents, so the order
    /// matters to RemoveEvents.
    /// </summary>
    static readonly string[] Events =
    [
        "OnGank", "OnCollectiveRetreat", "OnAvoidAttackTower", "OnDamageFromHero", "OnDamageFromMinion",
        "OnTagAttack", "OnTagDefend"
    ];

    protected BotTestBase()
    {
        Frame.Assets.Add("mind", new BotGraph([new() { Name = "Idle" }], 0, Events, ["Target", "DefendTime"]));
        Frame.Assets.Add("damage", new AiHeroConfig
        {
            Heros =
            [
                new() { Name = "cat", DamageAttack = 100, DamageSkill1 = 300, DamageSkill2 = 50, DamageSkill3 = 50 },
                new() { Name = "kitten", DamageAttack = 10 }
            ]
        });
        // The HeroName links a player asset to its row in the damage table. AddHero accepts just
        // these names.
        foreach (string name in (string[])["cat", "kitten"])
            Frame.Assets.Add("player/" + name, new PlayerInfo { HeroName = name });
    }

    /// <summary>
    /// The initializer runs before the constructor's body, which already needs the frame.
    /// </summary>
    protected Arena Arena { get; } = new();
    protected Frame Frame => Arena.Frame;

    public void Dispose() => Arena.Dispose();

    /// <summary>Creates a hero. No skill has a cooldown, and only the first skill is learnt.</summary>
    protected EntityRef AddHero(int slot, Fp x = default, Fp y = default, string name = "cat")
    {
        var hero = Arena.AddHero(slot, x, y);
        Frame.Get<PlayerData>(hero).Info = new(AssetId.Of("player/" + name));
        Frame.Add(hero, new AiConfig { AiHeroConfig = new(AssetId.Of("damage")) });
        Frame.Add<HFSMAgent>(hero);
        // Init comes after the agent has been added, since it works on that component.
        HFSM.Init(Frame, hero, new(AssetId.Of("mind")));
        Arena.Unit(hero).InputInfo.Skill1Level = 1;
        SetSkill(hero, AbilityType.Attack, 4);
        for (var skill = AbilityType.Skill_1; skill <= AbilityType.Skill_3; skill++) SetSkill(hero, skill, 6);
        return hero;
    }

    /// <summary>Gives a hero an ability with a range.</summary>
    protected ref Ability SetSkill(EntityRef hero, AbilityType type, Fp range)
    {
        var abilities = Frame.Open(Frame.Get<Abilities>(hero).Abilitys);
        int index = 0;
        while (index < abilities.Count && abilities[index].Type != type) index++;
        // Changes the existing ability of this type or appends a new one, so a type never appears
        // twice through this method.
        ref var ability = ref index < abilities.Count ? ref abilities[index] : ref abilities.Add(new() { Type = type });
        (ability.TimeControl.Time, ability.State) = (0, AbilityState.Ready);
        // With equal ranges, a target that is seen can also be reached.
        ability.Data.SkillShot.AttackRange = ability.Data.SkillShot.ViewRange = range;
        return ref ability;
    }

    /// <summary>Returns the events that a bot has received since the last call.</summary>
    protected string RemoveEvents(EntityRef hero)
    {
        ref int receivedEvents = ref Frame.Get<HFSMAgent>(hero).OccurredEvents;
        // A lambda can't capture a ref local, so the bits are copied first. For example, 9 has
        // bits 0 and 3 set and gives "OnGank OnDamageFromHero".
        int eventBits = receivedEvents;
        string names = string.Join(' ', Events.Where((_, i) => (eventBits >> i & 1) != 0));
        receivedEvents = 0;
        return names;
    }
}
