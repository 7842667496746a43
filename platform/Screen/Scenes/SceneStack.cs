using Velmora.Screen.Drawing;

namespace Velmora.Screen.Scenes;

/// <summary>
/// The loaded scenes. Each scene is drawn over the previous ones. Changes
/// that are requested during an update are made after the update.
/// </summary>
public sealed class SceneStack(App app)
{
    readonly List<Scene> scenes = [];
    readonly List<Action> pendingChanges = [];
    bool isUpdating;

    public IReadOnlyList<Scene> All => scenes;

    /// <summary>Raised when a scene has been loaded or removed.</summary>
    public event Action? Changed;

    /// <summary>Removes all scenes and loads this one.</summary>
    public void Load(Scene scene) => RunOrQueue(() =>
    {
        for (int i = scenes.Count - 1; i >= 0; i--) scenes[i].End();
        scenes.Clear();
        app.Prerenderer.ClearQueue();
        Open(scene);
    });

    /// <summary>Loads a scene on top of the others.</summary>
    public void Add(Scene scene) => RunOrQueue(() => Open(scene));

    public void Remove(Scene scene) => RunOrQueue(() =>
    {
        if (!scenes.Remove(scene)) return;
        scene.End();
        Changed?.Invoke();
    });

    public Scene? Find(string name) => scenes.Find(s => s.Name == name);
    public T? Find<T>() where T : Scene => scenes.Find(s => s is T) as T;

    void Open(Scene scene)
    {
        scenes.Add(scene);
        scene.Create(app);
        app.Stage.UpdateLayout();                // the scene needs its size when it starts
        Changed?.Invoke();
    }

    void RunOrQueue(Action change)
    {
        if (isUpdating) pendingChanges.Add(change);
        else change();
    }

    internal void Update(float time)
    {
        isUpdating = true;
        try
        {
            for (int i = 0; i < scenes.Count; i++) scenes[i].Update(time);
            for (int i = 0; i < scenes.Count; i++) scenes[i].LateUpdate(time);
            for (int i = 0; i < scenes.Count; i++) scenes[i].ReportVisibility();
        }
        finally { isUpdating = false; }
        for (int i = 0; i < pendingChanges.Count; i++) pendingChanges[i]();
        pendingChanges.Clear();
        StartNewScenes(time);
    }

    /// <summary>
    /// Updates new scenes once before they are drawn. Otherwise they
    /// would show the sample texts of their tables for one frame.
    /// </summary>
    void StartNewScenes(float time)
    {
        isUpdating = true;
        try
        {
            for (int i = 0; i < scenes.Count; i++)
                if (!scenes[i].HasStarted)
                {
                    scenes[i].Update(time);
                    scenes[i].LateUpdate(time);
                }
        }
        finally { isUpdating = false; }
    }

    internal void Draw(Painter painter)
    {
        for (int i = 0; i < scenes.Count; i++)
        {
            scenes[i].Draw(painter);
            if (scenes[i].Root.Visible) scenes[i].Root.DrawAll(painter);
        }
    }

    internal void End()
    {
        for (int i = scenes.Count - 1; i >= 0; i--) scenes[i].End();
        scenes.Clear();
    }
}
