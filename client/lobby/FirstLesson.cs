using Velmora.Client.Match;

namespace Velmora.Client.Lobby;

/// <summary>
/// Whoever has never played goes from the start screen straight into his first match. When he comes home, he is shown where the next one
/// begins.
/// </summary>
sealed class FirstLesson : Component
{
    const float Greeting = 1.5f, Patience = 10;

    static readonly PerGame<bool> own = new();

    /// <summary>Once in a run of the game: who leaves his lesson isn't called back at once. Scripted runs do what their script says.</summary>
    public static bool IsOffered { get => own.Value; set => own.Value = value; }

    /// <summary>The teacher has greeted: nothing else leads away from here.</summary>
    public bool IsComing { get; private set; }

    Action? play;

    protected override void OnStart()
    {
        if (UserManager.Instance is { isCompletedNoviceGuidanceGame: true, isCompletedNoviceGuidance: false }) NoviceGuidanceView.AddTo(Scene).ShowGuidance();
    }

    /// <summary>Who presses "Play" before his account has been read waits for it, unless this device knows that he has been taught.</summary>
    public void Before(Action match)
    {
        if (IsComing || IsOffered && !UserManager.Instance.isCompletedNoviceGuidanceGame) return;
        play = match;
        if (!IsOffered || LoginManager.Record.IsCompleted || App.Preferences.Has(LoginManager.GuidanceDone)) Play();
        else App.Calls.After(Node, Patience, Play);
    }

    void Play()
    {
        var match = play;
        play = null;
        match?.Invoke();
    }

    protected override void OnUpdate(float time)
    {
        if (!IsOffered) return;
        if (UserManager.Instance.isCompletedNoviceGuidanceGame)
        {
            if (LoginManager.Record.IsCompleted) Play();
            return;
        }
        (IsOffered, IsComing, play) = (false, true, null);
        NoviceGuidanceView.AddTo(Scene).ShowLoadPopUp();
        App.Calls.After(Node, Greeting, () => LocalMatch.Teach(App));
    }
}
