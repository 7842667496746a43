namespace Velmora.Client.Core;

/// <summary>Ends all running matches and opens a scene.</summary>
public sealed class LevelLoader : Component
{
    /// <summary>Creates the scene to open.</summary>
    public required Func<Scene> Level { get; init; }

    public void Load()
    {
        RunningMatches.ShutdownAll();
        App.Scenes.Load(Level());
    }
}
