using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>Moves the lobby's main buttons in and out: they are there only while no panel is open.</summary>
public sealed class GUIFeedbacksManager : Component
{
    static readonly Living<GUIFeedbacksManager> own = new();
    public static GUIFeedbacksManager? Instance { get => own.Value; private set => own.Value = value; }

    const float Leaving = .2f;

    /// <summary>Its widgets at the edges are the main buttons. While a page is open they are gone, and with them all of it.</summary>
    public Node? Home { get; init; }

    /// <summary>The panels that hide the main buttons while they are shown.</summary>
    public List<Node> views = [];
    public bool isMainButtonShown;
    public FeedbackPlayer? ShowMainButtonFeedbacks, HideMainButtonFeedbacks;

    public bool IsExistShowView() => views.Exists(static v => v.IsShown);

    public void PlayShowMainButtonFeedbacks()
    {
        if (IsExistShowView() || RunningMatches.Current != null) return;
        HideMainButtonFeedbacks?.Stop();
        if (Play(ShowMainButtonFeedbacks)) isMainButtonShown = true;
    }

    public void PlayHideMainButtonFeedbacks()
    {
        if (!IsExistShowView()) return;
        ShowMainButtonFeedbacks?.Stop();
        if (Play(HideMainButtonFeedbacks)) isMainButtonShown = false;
    }

    /// <summary>The player is through with a panel, and what it was about may have changed.</summary>
    public event Action? Closed;

    /// <summary>A panel has come, or gone: the main buttons make room.</summary>
    public void Shown(Panel panel)
    {
        if (IsAway(panel)) return;
        if (panel.IsPage && !views.Contains(panel.Widgets)) views.Add(panel.Widgets);
        PlayHideMainButtonFeedbacks();
    }

    public void Hidden(Panel panel)
    {
        if (IsAway(panel)) return;
        PlayShowMainButtonFeedbacks();
        Closed?.Invoke();
    }

    /// <summary>A match lies over the menu: whatever happens there or below, the main buttons stay hidden.</summary>
    bool IsAway(Panel panel) => panel.Node.Scene != Node.Scene || RunningMatches.Current != null;

    protected override void OnCreate()
    {
        Instance = this;
        if (Home is not { } home) return;
        var edges = new Edges(home.Kids);
        ShowMainButtonFeedbacks = new(App, new MotionFeedback(Leaving, t => { home.Visible = true; edges.Shift(1 - t); }, Ease.OutBack));
        HideMainButtonFeedbacks = new(App, new MotionFeedback(Leaving, t => { edges.Shift(t); home.Visible = t < 1; }));
    }

    protected override void OnStart()
    {
        if (MenuManager.Instance?.matchingRoomView is { IsShown: true }) PlayHideMainButtonFeedbacks(); else PlayShowMainButtonFeedbacks();
    }

    static bool Play(FeedbackPlayer? set)
    {
        if (set is not { IsPlaying: false }) return false;
        set.Play();
        return true;
    }
}
