namespace Velmora.Client.Core;

/// <summary>The teacher over the menu: he greets who goes to his first match, and shows the menu to who comes back from it.</summary>
public sealed class NoviceGuidanceView : Component
{
    int asked;
    Widget closeBtn = null!;

    static UserManager Player => UserManager.Instance;

    /// <summary>He has learnt to play, and the teacher isn't speaking: presents and questions may come.</summary>
    public static bool LeavesHimAlone =>
        Player.isCompletedNoviceGuidance || Player.isCompletedNoviceGuidanceGame && !TutorialController.IsTutorialActive;

    /// <summary>Puts him over the widgets of a scene, hidden.</summary>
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
        for (; asked > 0; asked--)
        {
            TutorialEvents.OnTutorialReady -= ShowFirst;
            TutorialEvents.OnTutorialComplete -= Finish;
        }
    }

    protected override void OnUpdate(float time)
    {
        Node.Find("softMask").Visible = TutorialController.IsTutorialActive;
        if (TutorialController.IsTutorialActive) WayOut.Hear(closeBtn);
    }

    /// <summary>A word of welcome while the first match is made.</summary>
    public void ShowLoadPopUp()
    {
        Node.Visible = true;
        TutorialLoader.instance!.Load("Greeting", sendLoadedEvent: true);
    }

    /// <summary>Whoever only wants to look round sends him away, and he stays away.</summary>
    public void ShowGuidance()
    {
        TutorialController.isSkippable = true;
        Node.Visible = true;
        TutorialEvents.OnTutorialReady += ShowFirst;
        TutorialEvents.OnTutorialComplete += Finish;
        asked++;
        TutorialLoader.instance!.Load("NoviceGuidance", sendLoadedEvent: true);
    }

    static void ShowFirst() => TellOf(0);

    /// <summary>He knows his way now, and is treated as everybody is.</summary>
    static void Finish() => Player.isCompletedNoviceGuidance = true;

    /// <summary>A line about the page that has just opened, until all of them have been said once.</summary>
    public static void TellOf(int page)
    {
        if (Player.isCompletedNoviceGuidance || TutorialController.IsTutorialComplete || TutorialController.instance is not { } teacher) return;
        teacher.Node.ToFront();
        teacher.ShowStep(page);
    }
}
