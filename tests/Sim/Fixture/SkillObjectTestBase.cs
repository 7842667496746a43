using Velmora.Engine;

namespace Velmora.Sim.Tests;

/// <summary>Base class with a hero, an enemy four units to the right, and skill objects that a test defines.</summary>
public abstract class SkillObjectTestBase : IDisposable
{
    readonly Prototypes prototypes;
    readonly int initialErrorCount = Log.ErrorCount;
    int objectCount;

    protected SkillObjectTestBase()
    {
        prototypes = new(Frame.Assets);
        (Hero, Opponent) = (Arena.AddHero(0), Arena.AddHero(1, 4));
        Define("ball", "");
    }

    protected Arena Arena { get; } = new();
    protected Frame Frame => Arena.Frame;
    protected EntityRef Hero { get; }
    protected EntityRef Opponent { get; }

    public void Dispose()
    {
        Arena.Dispose();
        Assert.Equal(initialErrorCount, Log.ErrorCount);
    }

    /// <summary>Defines a skill object with a radius of 0.5, and its behaviours and effects in JSON.</summary>
    protected void Define(string name, string behaviors, string effects = "", string otherFields = "") =>
        prototypes.Add(name, $$"""
            { "Transform2D": {},
              "PhysicsCollider2D": {
                "Kind": "Dynamic", "Radius": 0.5, "Layer": 14, "IsTrigger": true, "Enabled": true },
              "ItemData": { "ItemLevel": -1, "AscriptionAbilityLevel": -1,
                "BehaviorData": [{{behaviors}}], "Active": [{{effects}}]{{otherFields}} } }
            """);

    /// <summary>Defines a skill object with a new name, and returns this name.</summary>
    protected string DefineObject(string behaviors, string effects)
    {
        string name = $"object {++objectCount}";
        Define(name, behaviors, effects);
        return name;
    }

    /// <summary>Spawns a skill object. Its owner is the hero unless another one is given.</summary>
    protected EntityRef Shoot(string name, EntityRef target = default, FpVec2 direction = default,
        SkillObject skillObject = default)
    {
        if (skillObject.Owner.IsNone) skillObject.Owner = Hero;
        skillObject.Target = target;
        skillObject.Direction = direction;
        skillObject.EquipmentEffectBonus = 1;
        return skillObject.Spawn(Frame, new(AssetId.Of(name)));
    }

    protected ref ItemData Item(EntityRef entity) => ref Frame.Get<ItemData>(entity);
    protected FpVec2 PositionOf(EntityRef entity) => Arena.Position(entity);
    protected Fp GetHealthLost(EntityRef unit) => 1000 - Arena.Unit(unit).BaseStats.Health.Value;

    /// <summary>Returns the skill objects that meet a condition, or all of them.</summary>
    protected List<EntityRef> FindObjects(Func<ItemData, bool>? condition = null)
    {
        var entities = new List<EntityRef>();
        foreach (var entity in Frame.With<ItemData>())
            if (condition?.Invoke(Item(entity)) ?? true) entities.Add(entity);
        return entities;
    }

    /// <summary>Allows a difference of 0.01, because the rules only calculate with 16 fractional bits.</summary>
    protected static void AssertNear(double expected, Fp actual) =>
        Assert.InRange(actual.ToDouble(), expected - 0.01, expected + 0.01);

    protected static void AssertNear(double x, double y, FpVec2 actual)
    {
        AssertNear(x, actual.X);
        AssertNear(y, actual.Y);
    }
}
