using Velmora.Screen.Drawing;

namespace Velmora.Screen.Scenes;

/// <summary>The loaded scenes, the oldest lowest. Changes asked for during an update happen after it.</summary>
public sealed class SceneStack(App app)
{
    readonly List<Scene> scenes = [];
    readonly List<Action> asked = [];
    bool busy;

    public IReadOnlyList<Scene> All => scenes;

    /// <summary>A scene was loaded or ended.</summary>
    public event Action? Changed;

    /// <summary>Ends every scene and loads this one alone.</summary>
    public void Load(Scene scene) => Ask(() =>
    {
        for (int i = scenes.Count - 1; i >= 0; i--) scenes[i].End();
        scenes.Clear();
        app.Soon.Drop();
        Open(scene);
    });

    /// <summary>Loads a scene over the others.</summary>
    public void Add(Scene scene) => Ask(() => Open(scene));

    public void Remove(Scene scene) => Ask(() =>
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
        app.Stage.Lay();                // whoever starts now knows his size
        Changed?.Invoke();
    }

    void Ask(Action change)
    {
        if (busy) asked.Add(change);
        else change();
    }

    internal void Update(float time)
    {
        busy = true;
        try
        {
            for (int i = 0; i < scenes.Count; i++) scenes[i].Update(time);
            for (int i = 0; i < scenes.Count; i++) scenes[i].LateUpdate(time);
        }
        finally { busy = false; }
        for (int i = 0; i < asked.Count; i++) asked[i]();
        asked.Clear();
        Begin(time);
    }

    /// <summary>A new scene is drawn with this picture already: until its first step it shows what the tables have as samples.</summary>
    void Begin(float time)
    {
        busy = true;
        try
        {
            for (int i = 0; i < scenes.Count; i++)
                if (!scenes[i].HasStarted)
                {
                    scenes[i].Update(time);
                    scenes[i].LateUpdate(time);
                }
        }
        finally { busy = false; }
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
