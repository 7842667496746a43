namespace Velmora.Client.Core;

/// <summary>Loads the script for the <see cref="TutorialController"/> on the same node.</summary>
public class TutorialLoader : Component
{
    static readonly PerGame<TutorialLoader?> current = new();
    public static TutorialLoader? instance { get => current.Value; private set => current.Value = value; }

    public bool tutorialLoaded { get; private set; }
    public Tutorial? currentTutorial { get; protected set; }
    public string loadedTutorialName { get; protected set; } = "";

    protected override void OnCreate() => instance = this;

    protected override void OnDestroy()
    {
        if (instance == this) instance = null;
    }

    /// <param name="sendLoadedEvent">whether the script must start at once</param>
    public virtual void Load(string name, bool sendLoadedEvent)
    {
        currentTutorial = Tutorial.Read(name);
        loadedTutorialName = name;
        ProcessTutorial(sendLoadedEvent);
    }

    /// <summary>Raises the events for the script that has been loaded.</summary>
    public virtual void ProcessTutorial(bool sendLoadedEvent)
    {
        if (currentTutorial == null) return;
        tutorialLoaded = true;
        if (sendLoadedEvent) TutorialEvents.Loaded();
        TutorialEvents.Ready();
    }
}
