namespace Velmora.Client.Core;

/// <summary>
/// The tutorial in front of the menu. A teacher greets new players before their first match. After that match, the
/// teacher explains the menu.
/// </summary>
public sealed class NoviceGuidanceView : Component
{
    int subscriptions;              // the events are static, so each subscription must be removed
    Widget closeBtn = null!;

    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// Whether rewards and questions may appear: the player has completed the tutorial match, and the teacher isn't
    /// speaking.
    /// </summary>
    public static bool AllowsPopUps =>
        Player.isCompletedNoviceGuidance || Player.isCompletedNoviceGuidanceGame
            && !TutorialController.IsTutorialActive;

    /// <summary>Adds the tutorial to a scene, hidden and in front of everything else.</summary>
    public static NoviceGuidanceView AddTo(Scene scene)
    {
        var screen = scene.Root.Add(scene.App.Screens.Build("tutorial"));
        screen.Find("noviceGuidanceView").Destroy();
        screen.Visible = false;
        screen.Attach(new TutorialLoader());
        screen.Attach(new TutorialController());
        return screen.Attach(new NoviceGuidanceView());
    }

    protected override void OnCreate()
    {
        closeBtn = Node.Find("TutorialPopup").Find<Widget>("closeBtn");
        closeBtn.Clicked += Finish;
    }

    protected override void OnDestroy()
    {
        TutorialController.isSkippable = false;
        for (; subscriptions > 0; subscriptions--)
        {
            TutorialEvents.OnTutorialReady -= ShowFirst;
            TutorialEvents.OnTutorialComplete -= Finish;
        }
    }

    protected override void OnUpdate(float time)
    {
        Node.Find("softMask").Visible = TutorialController.IsTutorialActive;
        if (TutorialController.IsTutorialActive) KeyShortcut.Poll(closeBtn);
    }

    /// <summary>Greets the player while the first match is being created.</summary>
    public void ShowLoadPopUp()
    {
        Node.Visible = true;
        TutorialLoader.instance!.Load("Greeting", sendLoadedEvent: true);
    }

    /// <summary>Explains the menu. If the player closes the teacher's window, it never appears again.</summary>
    public void ShowGuidance()
    {
        TutorialController.isSkippable = true;
        Node.Visible = true;
        TutorialEvents.OnTutorialReady += ShowFirst;
        TutorialEvents.OnTutorialComplete += Finish;
        subscriptions++;
        TutorialLoader.instance!.Load("NoviceGuidance", sendLoadedEvent: true);
    }

    static void ShowFirst() => ExplainPage(0);

    /// <summary>Marks the tutorial as complete.</summary>
    static void Finish() => Player.isCompletedNoviceGuidance = true;

    /// <summary>Explains a page that has just opened, unless the tutorial is complete.</summary>
    public static void ExplainPage(int page)
    {
        if (Player.isCompletedNoviceGuidance || TutorialController.IsTutorialComplete) return;
        if (TutorialController.instance is not { } teacher) return;
        teacher.Node.MoveToFront();
        teacher.ShowStep(page);
    }
}
