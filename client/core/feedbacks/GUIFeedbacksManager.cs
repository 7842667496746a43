namespace Velmora.Client.Core;

/// <summary>
/// Shows and hides the lobby's panels in motion, and its main buttons, which are there only while no panel is open.
/// </summary>
public sealed class GUIFeedbacksManager : Component
{
    public static GUIFeedbacksManager? Instance { get; private set; }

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
        if (!IsExistShowView() && Play(ShowMainButtonFeedbacks)) isMainButtonShown = true;
    }

    public void PlayHideMainButtonFeedbacks()
    {
        if (IsExistShowView() && Play(HideMainButtonFeedbacks)) isMainButtonShown = false;
    }

    protected override void OnCreate() => Instance = this;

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
