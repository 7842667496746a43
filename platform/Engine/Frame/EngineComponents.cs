namespace Velmora.Engine;

/// <summary>The prototype that an entity was created from. The client finds the entity's look there.</summary>
[Record, State]
public partial struct View
{
    public AssetRef<EntityPrototype> Prototype;
}

/// <summary>The engine's own components. They come first in the frames of every game, in this order.</summary>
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
