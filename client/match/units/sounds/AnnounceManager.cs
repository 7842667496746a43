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
    const int MaxSignals = 2;

    /// <summary>
    /// Seconds before an announcement, so that players first hear what has happened: the fall of a tower or a hero, or
    /// the fanfare after the match.
    /// </summary>
    const float NewsDelay = .6f, ResultDelay = 1.6f;

    readonly Queue<string> signals = [], announcements = [];
    AudioSource voice = null!;

    protected override void OnCreate()
    {
        voice = new(App.Sound);
        string language = App.Texts.Language.StartsWith("zh", StringComparison.Ordinal) ? "zh" : "en";
        Node.Attach(new Listener(EventTypeName.CALL_VOICE, e =>
        {
            if (signals.Count < MaxSignals) signals.Enqueue($"signals/{language}/{e.eventParams}");
        }));
        Node.Attach(new Listener(EventTypeName.ANNOUNCE_VOICE, e =>
        {
            string line = $"announcer/{language}/{e.eventParams}";
            bool isResult = e.eventParams is EventAnnounceParam.VICTORY or EventAnnounceParam.DEFEAT;
            float delay = isResult ? ResultDelay : NewsDelay;
            if (App.Sound.Has(line)) App.Scheduler.After(this, delay, () => announcements.Enqueue(line));
        }));
    }

    protected override void OnDestroy() => voice.Stop();

    protected override void OnUpdate(float time)
    {
        var queue = signals.Count > 0 ? signals : announcements;
        if (voice.IsPlaying || queue.Count == 0) return;
        voice.SoundName = queue.Dequeue();
        voice.Play();
    }
}
