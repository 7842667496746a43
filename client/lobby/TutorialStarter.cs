using Velmora.Client.Match;
using Velmora.Client.Rewards;

namespace Velmora.Client.Lobby;

/// <summary>
/// Starts the tutorial match for new players when the menu opens. After that match, they get their first reward, and
/// the teacher shows them where to start the next match.
/// </summary>
sealed class TutorialStarter : Component
{
    const float GreetingTime = 1.5f, MaxWait = 10, QuietTime = .5f;

    static readonly PerGame<bool> isOffered = new();

    /// <summary>
    /// Whether the tutorial may start automatically. It starts only once after each start of the client, so that
    /// players can leave it. While a script is playing, it never starts.
    /// </summary>
    public static bool IsOffered { get => isOffered.Value; set => isOffered.Value = value; }

    /// <summary>Whether the tutorial match is about to start, so that the player can't start another match.</summary>
    public bool IsTutorialStarting { get; private set; }

    Action? pendingAction;
    TaskCompletionSource<bool>? accountLoaded;
    bool returnsFromTutorial, hasLoginFailed;
    float quietSeconds, waitingSeconds, timeLeft;

    protected override void OnStart() =>
        returnsFromTutorial =
            UserManager.Instance is { isCompletedNoviceGuidanceGame: true, isCompletedNoviceGuidance: false };

    /// <summary>
    /// Shows where to start the next match when the player has seen their rewards. If the server doesn't respond, there
    /// are no rewards, so this waits for a limited time.
    /// </summary>
    void ShowGuidanceWhenQuiet(float time)
    {
        if (Panel.IsAnyOpen(Scene) || MenuManager.Instance is { IsAtHome: false })
        {
            quietSeconds = 0;
            waitingSeconds = 0;
        }
        else
        {
            bool hasRewards = Scene.Root.GetComponentInChildren<RewardsAtHome>() is { HasOfferedAll: false };
            quietSeconds = hasRewards ? 0 : quietSeconds + time;
            waitingSeconds += time;
        }
        if (quietSeconds < QuietTime && waitingSeconds < MaxWait) return;
        returnsFromTutorial = false;
        if (!UserManager.Instance.isCompletedNoviceGuidance) NoviceGuidanceView.AddTo(Scene).ShowGuidance();
    }

    /// <summary>
    /// Runs the action of the play button, unless the player must complete the tutorial first. This waits for the
    /// player's account, which says whether the tutorial is complete. It doesn't wait if this device has stored that
    /// the tutorial is complete, or if the client is offline.
    /// </summary>
    public void RunAfterTutorial(Action action)
    {
        if (IsTutorialStarting || IsOffered && !UserManager.Instance.isCompletedNoviceGuidanceGame) return;
        pendingAction = action;
        timeLeft = MaxWait;
        if (!IsOffered || HasLoadedOrFailed || App.Preferences.Has(LoginManager.TutorialCompletedKey))
            RunPendingAction();
        else if (accountLoaded == null)
        {
            accountLoaded = new();
            _ = LoadingOverlay.ShowWithoutBlocking(Node, accountLoaded.Task);
        }
    }

    /// <summary>
    /// Whether the account has been loaded, or the first attempt has failed. After a failure, loading may take long.
    /// </summary>
    bool HasLoadedOrFailed
    {
        get
        {
            if (LoginManager.PlayerLoaded.IsCompleted) return true;
            // HasFailed is false again during the next attempt.
            hasLoginFailed |= LoginManager.Instance is { HasFailed: true };
            return hasLoginFailed;
        }
    }

    void RunPendingAction()
    {
        var action = pendingAction;
        DropPendingAction();
        action?.Invoke();
    }

    void DropPendingAction()
    {
        accountLoaded?.SetResult(true);
        pendingAction = null;
        accountLoaded = null;
    }

    protected override void OnUpdate(float time)
    {
        if (returnsFromTutorial) ShowGuidanceWhenQuiet(time);
        if (!IsOffered) return;
        if (UserManager.Instance.isCompletedNoviceGuidanceGame)
        {
            if (!HasLoadedOrFailed)
            {
                timeLeft -= time;
                if (timeLeft >= 0) return;
            }
            RunPendingAction();
            return;
        }
        IsOffered = false;
        IsTutorialStarting = true;
        DropPendingAction();
        NoviceGuidanceView.AddTo(Scene).ShowLoadPopUp();
        App.Scheduler.After(Node, GreetingTime, () => LocalMatch.StartTutorial(App));
    }
}
