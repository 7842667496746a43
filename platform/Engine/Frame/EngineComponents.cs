namespace Velmora.Engine;

/// <summary>What an entity was made from: those who show it look there how.</summary>
[Record, State]
public partial struct View
{
    public AssetRef<EntityPrototype> Prototype;
}

/// <summary>The engine's own components: the first ones in the frames of every game, in this order.</summary>
static class EngineComponents
{
    public static readonly ComponentKind[] All =
    [
        ComponentKind.Of<Transform2D>(),
        ComponentKind.Of<PhysicsCollider2D>(),
        ComponentKind.Of<NavMeshPathfinder>(),
        ComponentKind.Of<NavMeshSteeringAgent>(),
        ComponentKind.Of<View>(),
    ];
}
