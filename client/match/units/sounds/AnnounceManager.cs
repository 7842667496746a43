using Velmora.Screen.Sound;

namespace Velmora.Client.Match;

/// <summary>
/// Plays the voices of a match one after the other, because two at once can't be understood. Signals of team mates are
/// played before announcements.
/// </summary>
public sealed class AnnounceManager : Component
{
    /// <summary>
    /// Maximum number of waiting signals, one for each team mate. Further signals are only shown as text.
    /// </summary>
    const int MaxCalls = 2;

    readonly Queue<string> calls = [], announcements = [];
    AudioSource voice = null!;

    protected override void OnCreate()
    {
        voice = new(App.Sound);
        string language = App.Texts.Language.StartsWith("zh", StringComparison.Ordinal) ? "zh" : "en";
        Node.Attach(new Listener(EventTypeName.CALL_VOICE, e =>
        {
            if (calls.Count < MaxCalls) calls.Enqueue($"signals/{language}/{e.eventParams}");
        }));
        Node.Attach(new Listener(EventTypeName.ANNOUNCE_VOICE, e =>
        {
            string line = $"announcer/{language}/{e.eventParams}";
            if (App.Sound.Has(line)) announcements.Enqueue(line);
        }));
    }

    protected override void OnDestroy() => voice.Stop();

    protected override void OnUpdate(float time)
    {
        var waiting = calls.Count > 0 ? calls : announcements;
        if (voice.IsPlaying || waiting.Count == 0) return;
        voice.Clip = waiting.Dequeue();
        voice.Play();
    }
}
