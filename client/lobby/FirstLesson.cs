using Velmora.Client.Match;

namespace Velmora.Client.Lobby;

/// <summary>Whoever has never played goes from the start screen straight into his first match.</summary>
sealed class FirstLesson : Component
{
    const float Greeting = 1.5f;

    /// <summary>Once in a run of the game: who leaves his lesson isn't called back at once. Scripted runs do what their script says.</summary>
    public static bool IsOffered;

    protected override void OnUpdate(float time)
    {
        if (!IsOffered || UserManager.Instance.isCompletedNoviceGuidanceGame) return;
        IsOffered = false;
        NoviceGuidanceView.AddTo(Scene).ShowLoadPopUp();
        App.Calls.After(Node, Greeting, () => LocalMatch.Teach(App));
    }
}
