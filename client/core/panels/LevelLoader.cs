namespace Velmora.Client.Core;

/// <summary>Ends every running match and opens a scene alone. Bound to a button.</summary>
public sealed class LevelLoader : Component
{
    /// <summary>Makes the scene.</summary>
    public required Func<Scene> Level { get; init; }

    public void Load()
    {
        RunningMatches.ShutdownAll();
        App.Scenes.Load(Level());
    }
}
