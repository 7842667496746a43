using Velmora.Client.Match;
using Velmora.Client.Rewards;

namespace Velmora.Client.Lobby;

/// <summary>
/// Starts the tutorial match for new players as soon as the menu opens. When they return, they get their first
/// reward, and the teacher shows them where to start the next match.
/// </summary>
sealed class TutorialStarter : Component
{
    const float Greeting = 1.5f, MaxWait = 10, QuietTime = .5f;

    static readonly PerGame<bool> current = new();

    /// <summary>
    /// Whether the tutorial may start by itself. It does so only once per start of the client, so that players can
    /// leave it. With a script, it never does.
    /// </summary>
    public static bool IsOffered { get => current.Value; set => current.Value = value; }

    /// <summary>Whether the tutorial match is about to start. The player can't start another match then.</summary>
    public bool IsComing { get; private set; }

    Action? play;
    TaskCompletionSource<bool>? answer;
    bool isComingHome, wasCutOff;
    float quiet, waited, timeLeft;

    protected override void OnStart() =>
        isComingHome =
            UserManager.Instance is { isCompletedNoviceGuidanceGame: true, isCompletedNoviceGuidance: false };

    /// <summary>
    /// Shows where to start the next match, after the player has seen their rewards. Without a server there are no
    /// rewards, so the wait is limited.
    /// </summary>
    void ShowTheWay(float time)
    {
        if (Panel.IsAnyOpen(Scene) || MenuManager.Instance is { IsAtHome: false })
        {
            quiet = 0;
            waited = 0;
        }
        else
        {
            bool hasRewards = Scene.Root.GetComponentInChildren<RewardsAtHome>() is { IsDone: false };
            quiet = hasRewards ? 0 : quiet + time;
            waited += time;
        }
        if (quiet < QuietTime && waited < MaxWait) return;
        isComingHome = false;
        if (!UserManager.Instance.isCompletedNoviceGuidance) NoviceGuidanceView.AddTo(Scene).ShowGuidance();
    }

    /// <summary>
    /// Runs the action of the play button, unless the tutorial must come first. Waits until the account has been
    /// loaded, because only the account says whether the tutorial is complete. Doesn't wait if this device remembers
    /// that it is complete, or if the client is offline.
    /// </summary>
    public void RunAfterTutorial(Action match)
    {
        if (IsComing || IsOffered && !UserManager.Instance.isCompletedNoviceGuidanceGame) return;
        (play, timeLeft) = (match, MaxWait);
        if (!IsOffered || IsAnswered || App.Preferences.Has(LoginManager.GuidanceDone)) Play();
        else if (answer == null)
        {
            answer = new();
            _ = LoadingOverlay.ForNonBlocking(Node, answer.Task);
        }
    }

    /// <summary>
    /// Whether the account has been loaded, or the first attempt has failed. Further attempts may take long.
    /// </summary>
    bool IsAnswered
    {
        get
        {
            if (LoginManager.PlayerLoaded.IsCompleted) return true;
            wasCutOff |= LoginManager.Instance is { HasFailed: true };
            return wasCutOff;
        }
    }

    void Play()
    {
        var match = play;
        Forget();
        match?.Invoke();
    }

    void Forget()
    {
        answer?.SetResult(true);
        (play, answer) = (null, null);
    }

    protected override void OnUpdate(float time)
    {
        if (isComingHome) ShowTheWay(time);
        if (!IsOffered) return;
        if (UserManager.Instance.isCompletedNoviceGuidanceGame)
        {
            if (!IsAnswered)
            {
                timeLeft -= time;
                if (timeLeft >= 0) return;
            }
            Play();
            return;
        }
        (IsOffered, IsComing) = (false, true);
        Forget();
        NoviceGuidanceView.AddTo(Scene).ShowLoadPopUp();
        App.Scheduler.After(Node, Greeting, () => LocalMatch.StartTutorial(App));
    }
}
