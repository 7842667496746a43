namespace Velmora.Client.Core;

/// <summary>
/// The editor for tutorial scripts, with one row for each step. Ctrl+S prints the script, so that you can copy it into
/// data/tutorials. Ctrl+E starts the tutorial match.
/// </summary>
public sealed class TutorialEditorController : TutorialLoader
{
    readonly List<TutorialStep> steps = [];
    TextField nameInput = null!;
    ScrollList rows = null!;
    Popup errorPopup = null!;

    /// <summary>Raised when a script is saved, with its name and its content.</summary>
    public event Action<string, string>? Saved;

    protected override void OnCreate()
    {
        base.OnCreate();
        nameInput = new(Node.Find<Widget>("NameInput"));
        Node.Find<Widget>("saveBtn").Clicked += Save;
        Node.Find<Widget>("TutorialStepAddBtn").Clicked += Add;
        errorPopup = Node.Find("fault").Attach(new Popup());
        Node.Find<Widget>("faultBtn").Clicked += errorPopup.Hide;
        Node.Find("LeftMenu").Attach(new LeftMenu()).Chosen += name => Load(name, sendLoadedEvent: false);
        rows = Node.Find<ScrollList>("TutorialSteps");
        rows.Bind = (row, index) =>
        {
            var view = row.GetComponent<TutorialStepEditorView>()
                ?? row.Attach(new TutorialStepEditorView { Changed = (number, step) => steps[number] = step });
            view.Show(index, steps[index]);
        };
        rows.OnTap(index => Move(index, index - 1), "upBtn");
        rows.OnTap(index => Move(index, index + 1), "downBtn");
        rows.OnTap(Delete, "TutorialStepDelBtn");
        Refresh();
    }

    /// <summary>Loads a script. If it is invalid, the editor shows the error and keeps its rows.</summary>
    public override void Load(string name, bool sendLoadedEvent)
    {
        try { (currentTutorial, loadedTutorialName) = (Tutorial.Open(name), name); }
        catch (InvalidDataException e)
        {
            Node.Find<Widget>("faultTxt").Text = e.Message;
            errorPopup.Open();
            return;
        }
        ProcessTutorial(sendLoadedEvent);
    }

    public override void ProcessTutorial(bool sendLoadedEvent)
    {
        nameInput.Set(loadedTutorialName);
        steps.Clear();
        steps.AddRange(currentTutorial!.tutorial_steps);
        rows.Offset = 0;
        Refresh();
        base.ProcessTutorial(sendLoadedEvent);
    }

    protected override void OnUpdate(float time)
    {
        if (App.Keys.IsCommand(Key.S)) Save();
        if (App.Keys.IsCommand(Key.E)) Node.GetComponent<LevelLoader>()?.Load();
    }

    void Save() => Saved?.Invoke(nameInput.Text, new Tutorial([.. steps]).Write());

    void Add()
    {
        steps.Add(new("", "", false, false));
        Refresh();
        rows.ScrollToEnd();
    }

    void Delete(int index)
    {
        steps.RemoveAt(index);
        Refresh();
    }

    void Move(int fromIndex, int toIndex)
    {
        if (toIndex < 0 || toIndex >= steps.Count) return;
        (steps[fromIndex], steps[toIndex]) = (steps[toIndex], steps[fromIndex]);
        Refresh();
    }

    void Refresh()
    {
        rows.Count = steps.Count;
        rows.Refresh();
    }
}
