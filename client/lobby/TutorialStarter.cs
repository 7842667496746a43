using Velmora.Client.Match;
using Velmora.Client.Rewards;

namespace Velmora.Client.Lobby;

/// <summary>
/// Starts the tutorial match for new players as soon as the menu opens. When they return, they get their first
/// reward, and the teacher shows them where to start the next match.
/// </summary>
sealed class TutorialStarter : Component
{
    const float GreetingTime = 1.5f, MaxWait = 10, QuietTime = .5f;

    static readonly PerGame<bool> current = new();

    /// <summary>
    /// Whether the tutorial may start by itself. It does so only once per start of the client, so that players can
    /// leave it. With a script, it never does.
    /// </summary>
    public static bool IsOffered { get => current.Value; set => current.Value = value; }

    /// <summary>Whether the tutorial match is about to start. The player can't start another match then.</summary>
    public bool IsTutorialStarting { get; private set; }

    Action? pendingAction;
    TaskCompletionSource<bool>? accountLoaded;
    bool returnsFromTutorial, hasLoginFailed;
    float quietSeconds, waitingSeconds, timeLeft;

    protected override void OnStart() =>
        returnsFromTutorial =
            UserManager.Instance is { isCompletedNoviceGuidanceGame: true, isCompletedNoviceGuidance: false };

    /// <summary>
    /// Shows where to start the next match, after the player has seen their rewards. Without a server there are no
    /// rewards, so the wait is limited.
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
            bool hasRewards = Scene.Root.GetComponentInChildren<RewardsAtHome>() is { IsDone: false };
            quietSeconds = hasRewards ? 0 : quietSeconds + time;
            waitingSeconds += time;
        }
        if (quietSeconds < QuietTime && waitingSeconds < MaxWait) return;
        returnsFromTutorial = false;
        if (!UserManager.Instance.isCompletedNoviceGuidance) NoviceGuidanceView.AddTo(Scene).ShowGuidance();
    }

    /// <summary>
    /// Runs the action of the play button, unless the tutorial must come first. Waits until the account has been
    /// loaded, because only the account says whether the tutorial is complete. Doesn't wait if this device remembers
    /// that it is complete, or if the client is offline.
    /// </summary>
    public void RunAfterTutorial(Action match)
    {
        if (IsTutorialStarting || IsOffered && !UserManager.Instance.isCompletedNoviceGuidanceGame) return;
        (pendingAction, timeLeft) = (match, MaxWait);
        if (!IsOffered || HasLoadedOrFailed || App.Preferences.Has(LoginManager.TutorialCompletedKey))
            RunPendingAction();
        else if (accountLoaded == null)
        {
            accountLoaded = new();
            _ = LoadingOverlay.ShowWithoutBlocking(Node, accountLoaded.Task);
        }
    }

    /// <summary>
    /// Whether the account has been loaded, or the first attempt has failed. Further attempts may take long.
    /// </summary>
    bool HasLoadedOrFailed
    {
        get
        {
            if (LoginManager.PlayerLoaded.IsCompleted) return true;
            hasLoginFailed |= LoginManager.Instance is { HasFailed: true };
            return hasLoginFailed;
        }
    }

    void RunPendingAction()
    {
        var match = pendingAction;
        DropPendingAction();
        match?.Invoke();
    }

    void DropPendingAction()
    {
        accountLoaded?.SetResult(true);
        (pendingAction, accountLoaded) = (null, null);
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
        (IsOffered, IsTutorialStarting) = (false, true);
        DropPendingAction();
        NoviceGuidanceView.AddTo(Scene).ShowLoadPopUp();
        App.Scheduler.After(Node, GreetingTime, () => LocalMatch.StartTutorial(App));
    }
}
