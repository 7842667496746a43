using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>
/// Shows and hides the lobby's panels in motion, and its main buttons, which are there only while no panel is open.
/// </summary>
public sealed class GUIFeedbacksManager : Component
{
    static readonly Own<GUIFeedbacksManager?> own = new();
    public static GUIFeedbacksManager? Instance { get => own.Value; private set => own.Value = value; }

    const float Leaving = .2f;

    /// <summary>Its widgets at the edges are the main buttons. While a page is open they are gone, and with them all of it.</summary>
    public Node? Home { get; init; }

    /// <summary>The panels that hide the main buttons while they are shown.</summary>
    public List<Node> views = [];
    public bool isMainButtonShown;
    public FeedbackPlayer? ShowMainButtonFeedbacks, HideMainButtonFeedbacks;
    public FeedbackPlayer? ShowLeaderboardFeedbacks, HideLeaderboardFeedbacks, ShowFriendsFeedbacks, HideFriendsFeedbacks, ShowPreparationFeedbacks,
        HidePreparationFeedbacks, ShowSelectionHeroFeedbacks, HideSelectionHeroFeedbacks, ShowHeroFeedbacks, HideHeroFeedbacks,
        ShowChatFeedbacks, HideChatFeedbacks, ShowPlayerFeedbacks, HidePlayerFeedbacks, ShowMailFeedbacks, HideMailFeedbacks,
        ShowTaskFeedbacks, HideTaskFeedbacks, ShowModeFeedbacks, HideModeFeedbacks, ShowShopFeedbacks, HideShopFeedbacks,
        ShowRechargeFeedbacks, HideRechargeFeedbacks, ShowCustomFeedbacks, HideCustomFeedbacks, ShowPetFeedbacks, HidePetFeedbacks,
        ShowBattlePassFeedbacks, HideBattlePassFeedbacks;

    public void PlayShowLeaderboardFeedbacks() => Play(ShowLeaderboardFeedbacks);
    public void PlayHideLeaderboardFeedbacks() => Play(HideLeaderboardFeedbacks);
    public void PlayShowFriendsFeedbacks() => Play(ShowFriendsFeedbacks);
    public void PlayHideFriendsFeedbacks() => Play(HideFriendsFeedbacks);
    public void PlayShowPreparationFeedbacks() => Play(ShowPreparationFeedbacks);
    public void PlayHidePreparationFeedbacks() => Play(HidePreparationFeedbacks);
    public void PlayShowSelectionHeroFeedbacks() => Play(ShowSelectionHeroFeedbacks);
    public void PlayHideSelectionHeroFeedbacks() => Play(HideSelectionHeroFeedbacks);
    public void PlayShowHeroFeedbacks() => Play(ShowHeroFeedbacks);
    public void PlayHideHeroFeedbacks() => Play(HideHeroFeedbacks);
    public void PlayShowChatFeedbacks() => Play(ShowChatFeedbacks);
    public void PlayHideChatFeedbacks() => Play(HideChatFeedbacks);
    public void PlayShowPlayerFeedbacks() => Play(ShowPlayerFeedbacks);
    public void PlayHidePlayerFeedbacks() => Play(HidePlayerFeedbacks);
    public void PlayShowMailFeedbacks() => Play(ShowMailFeedbacks);
    public void PlayHideMailFeedbacks() => Play(HideMailFeedbacks);
    public void PlayShowTaskFeedbacks() => Play(ShowTaskFeedbacks);
    public void PlayHideTaskFeedbacks() => Play(HideTaskFeedbacks);
    public void PlayShowModeFeedbacks() => Play(ShowModeFeedbacks);
    public void PlayHideModeFeedbacks() => Play(HideModeFeedbacks);
    public void PlayShowShopFeedbacks() => Play(ShowShopFeedbacks);
    public void PlayHideShopFeedbacks() => Play(HideShopFeedbacks);
    public void PlayShowRechargeFeedbacks() => Play(ShowRechargeFeedbacks);
    public void PlayHideRechargeFeedbacks() => Play(HideRechargeFeedbacks);
    public void PlayShowCustomFeedbacks() => Play(ShowCustomFeedbacks);
    public void PlayHideCustomFeedbacks() => Play(HideCustomFeedbacks);
    public void PlayShowPetFeedbacks() => Play(ShowPetFeedbacks);
    public void PlayHidePetFeedbacks() => Play(HidePetFeedbacks);
    public void PlayShowBattlePassFeedbacks() => Play(ShowBattlePassFeedbacks);
    public void PlayHideBattlePassFeedbacks() => Play(HideBattlePassFeedbacks);

    public bool IsExistShowView() => views.Exists(static v => v.IsShown);

    public void PlayShowMainButtonFeedbacks()
    {
        if (IsExistShowView()) return;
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

    /// <summary>A panel has come, or gone: its own set plays, and the main buttons make room.</summary>
    public void Shown(Panel panel)
    {
        if (IsAway(panel)) return;
        if (panel.IsPage && !views.Contains(panel.Widgets)) views.Add(panel.Widgets);
        PlayOf(panel, "Show");
        PlayHideMainButtonFeedbacks();
    }

    public void Hidden(Panel panel)
    {
        if (IsAway(panel)) return;
        PlayOf(panel, "Hide");
        PlayShowMainButtonFeedbacks();
        Closed?.Invoke();
    }

    /// <summary>A match lies over the menu: whatever happens there or below, the main buttons stay hidden.</summary>
    bool IsAway(Panel panel) => panel.Node.Scene != Node.Scene || RunningMatches.Current != null;

    void PlayOf(Panel panel, string what)
    {
        if (panel.Feedbacks != "") Play((FeedbackPlayer?)typeof(GUIFeedbacksManager).GetField(what + panel.Feedbacks + "Feedbacks")!.GetValue(this));
    }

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

    protected override void OnDestroy()
    {
        if (Instance == this) Instance = null;
    }

    static bool Play(FeedbackPlayer? set)
    {
        if (set is not { IsPlaying: false }) return false;
        set.Play();
        return true;
    }
}
