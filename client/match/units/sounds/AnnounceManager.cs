using Velmora.Screen.Sound;

namespace Velmora.Client.Match;

/// <summary>
/// Whatever is spoken in a match: one thing after the other, for of two who speak at once only one is understood. The herald
/// tells what happened in its order, and lets friends who call go first.
/// </summary>
public sealed class AnnounceManager : Component
{
    /// <summary>While one speaks, his two mates may wait. Who calls more than that is only read.</summary>
    const int MostCalls = 2;

    readonly Queue<string> calls = [], news = [];
    AudioSource voice = null!;

    protected override void OnCreate()
    {
        voice = new(App.Sound);
        string language = App.Texts.Language.StartsWith("zh", StringComparison.Ordinal) ? "zh" : "en";
        Node.Attach(new Listener(EventTypeName.CALL_VOICE, e =>
        {
            if (calls.Count < MostCalls) calls.Enqueue($"signals/{language}/{e.eventParams}");
        }));
        Node.Attach(new Listener(EventTypeName.ANNOUNCE_VOICE, e =>
        {
            string line = $"announcer/{language}/{e.eventParams}";
            if (App.Sound.Has(line)) news.Enqueue(line);
        }));
    }

    protected override void OnDestroy() => voice.Stop();

    protected override void OnUpdate(float time)
    {
        if (voice.IsPlaying || !calls.TryDequeue(out var line) && !news.TryDequeue(out line)) return;
        voice.Clip = line;
        voice.Play();
    }
}
