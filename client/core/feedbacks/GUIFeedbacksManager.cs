using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>Slides the lobby's main buttons in and out. They are hidden while a page is open.</summary>
public sealed class GUIFeedbacksManager : Component
{
    static readonly SingletonComponent<GUIFeedbacksManager> instance = new();
    public static GUIFeedbacksManager? Instance { get => instance.Value; private set => instance.Value = value; }

    const float SlideTime = .2f;

    /// <summary>
    /// The home screen. Its widgets at the screen edges are the main buttons. The whole home screen is hidden while a
    /// page is open.
    /// </summary>
    public Node? Home { get; init; }

    /// <summary>The panels that hide the main buttons while they are shown.</summary>
    public List<Node> views = [];
    public bool isMainButtonShown;

    /// <summary>The animations that slide the main buttons in and out.</summary>
    public FeedbackPlayer? ShowMainButtonFeedbacks, HideMainButtonFeedbacks;

    /// <summary>Returns whether a panel is open that hides the main buttons.</summary>
    public bool IsExistShowView() => views.Exists(static v => v.IsShown);

    /// <summary>Slides the main buttons in, unless a panel or a match covers the home screen.</summary>
    public void PlayShowMainButtonFeedbacks()
    {
        if (IsExistShowView() || RunningMatches.Current != null) return;
        HideMainButtonFeedbacks?.Stop();
        if (Play(ShowMainButtonFeedbacks)) isMainButtonShown = true;
    }

    /// <summary>Slides the main buttons out if a panel covers the home screen.</summary>
    public void PlayHideMainButtonFeedbacks()
    {
        if (!IsExistShowView()) return;
        ShowMainButtonFeedbacks?.Stop();
        if (Play(HideMainButtonFeedbacks)) isMainButtonShown = false;
    }

    /// <summary>
    /// Raised when a panel closes. The player may have used it to change something, such as their name.
    /// </summary>
    public event Action? PanelClosed;

    /// <summary>Called when a panel opens. A page hides the main buttons.</summary>
    public void OnPanelShown(Panel panel)
    {
        if (IsCoveredByMatch(panel)) return;
        if (panel.IsPage && !views.Contains(panel.Widgets)) views.Add(panel.Widgets);
        PlayHideMainButtonFeedbacks();
    }

    public void OnPanelHidden(Panel panel)
    {
        if (IsCoveredByMatch(panel)) return;
        PlayShowMainButtonFeedbacks();
        PanelClosed?.Invoke();
    }

    /// <summary>
    /// Returns whether a match covers the menu. During a match, the main buttons stay hidden, even if panels close.
    /// </summary>
    bool IsCoveredByMatch(Panel panel) => panel.Node.Scene != Node.Scene || RunningMatches.Current != null;

    protected override void OnCreate()
    {
        Instance = this;
        if (Home is not { } home) return;
        var edges = new EdgeSlider(home.Children);
        ShowMainButtonFeedbacks = new(App, new MotionFeedback(SlideTime, t =>
        {
            home.Visible = true;
            edges.Shift(1 - t);
        }, Ease.OutBack));
        HideMainButtonFeedbacks = new(App, new MotionFeedback(SlideTime, t =>
        {
            edges.Shift(t);
            home.Visible = t < 1;
        }));
    }

    protected override void OnStart()
    {
        if (MenuManager.Instance?.matchingRoomView is { IsShown: true }) PlayHideMainButtonFeedbacks();
        else PlayShowMainButtonFeedbacks();
    }

    /// <summary>Starts an animation of the main buttons. Returns false if it is already playing.</summary>
    static bool Play(FeedbackPlayer? effects)
    {
        if (effects is not { IsPlaying: false }) return false;
        effects.Play();
        return true;
    }
}
