using Velmora.Client.Match;
using Velmora.Client.Rewards;

namespace Velmora.Client.Lobby;

/// <summary>
/// Whoever has never played goes from the start screen straight into his first match. When he comes home, he gets his first present, and
/// then is shown where the next match begins.
/// </summary>
sealed class FirstLesson : Component
{
    const float Greeting = 1.5f, Patience = 10, Pause = .5f;

    static readonly PerGame<bool> own = new();

    /// <summary>Once in a run of the game: who leaves his lesson isn't called back at once. Scripted runs do what their script says.</summary>
    public static bool IsOffered { get => own.Value; set => own.Value = value; }

    /// <summary>The teacher has greeted: nothing else leads away from here.</summary>
    public bool IsComing { get; private set; }

    Action? play;
    TaskCompletionSource<bool>? answer;
    bool isComingHome, wasCutOff;
    float free, waited, patience;

    protected override void OnStart() =>
        isComingHome = UserManager.Instance is { isCompletedNoviceGuidanceGame: true, isCompletedNoviceGuidance: false };

    /// <summary>The teacher comes when home is quiet: he would send him off before his presents. Without an answer there are none.</summary>
    void ShowTheWay(float time)
    {
        if (Panel.IsAnyOpen(Scene) || MenuManager.Instance is { IsAtHome: false }) free = waited = 0;
        else (free, waited) = (Scene.Root.ComponentBelow<RewardsAtHome>() is { IsThrough: false } ? 0 : free + time, waited + time);
        if (free < Pause && waited < Patience) return;
        isComingHome = false;
        if (!UserManager.Instance.isCompletedNoviceGuidance) NoviceGuidanceView.AddTo(Scene).ShowGuidance();
    }

    /// <summary>
    /// Who presses "Play" before his account has been read waits for it and sees so, unless this device knows that he has been taught, or
    /// nobody answers.
    /// </summary>
    public void Before(Action match)
    {
        if (IsComing || IsOffered && !UserManager.Instance.isCompletedNoviceGuidanceGame) return;
        (play, patience) = (match, Patience);
        if (!IsOffered || IsAnswered || App.Preferences.Has(LoginManager.GuidanceDone)) Play();
        else if (answer == null) _ = Waiting.Beside(Node, (answer = new()).Task);
    }

    /// <summary>Be it that nobody is there: further tries may take long.</summary>
    bool IsAnswered => LoginManager.Record.IsCompleted || (wasCutOff |= LoginManager.Instance is { IsCutOff: true });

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
            if (IsAnswered || (patience -= time) < 0) Play();
            return;
        }
        (IsOffered, IsComing) = (false, true);
        Forget();
        NoviceGuidanceView.AddTo(Scene).ShowLoadPopUp();
        App.Calls.After(Node, Greeting, () => LocalMatch.Teach(App));
    }
}
