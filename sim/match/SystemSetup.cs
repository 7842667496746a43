using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>The systems that only run while the match is being played.</summary>
public sealed class GameplaySystems(string name, params GameSystem[] children) : SystemGroup(name, children);

public static class SystemSetup
{
    /// <summary>Creates the systems of a match, in the order in which they run in a tick.</summary>
    public static GameSystem[] CreateSystems() =>
    [
        new CullingSystem2D(),
        new LobbySystem(),
        new GameControlSystem(),
        new PhysicsSystem2D(),
        new NavigationSystem(),
        new GameplaySystems("Gameplay Systems",
            new MapControlSystem(),
            new SpawnSystem(),
            new AISystem(),
            new HeroMovementSystem(),
            new ItemSystem(),
            new CharacterMovementSystem(),
            new InventorySystem(),
            new PassiveSystem(),
            new FruitSystem()),
    ];
}
