namespace Velmora.Client.Match;

/// <summary>The herald: says one thing after the other, in the order in which they happened.</summary>
public sealed class AnnounceManager : Component
{
    readonly Dictionary<string, FeedbackPlayer> announcements = [];
    readonly Queue<FeedbackPlayer> announceFeedbacks = [];
    FeedbackPlayer? currentFeedbacks;

    protected override void OnCreate()
    {
        string folder = App.Texts.Language.StartsWith("zh", StringComparison.Ordinal) ? "announcer/zh/" : "announcer/en/";
        foreach (var name in typeof(EventAnnounceParam).GetFields().Select(f => (string)f.GetRawConstantValue()!))
            if (App.Sound.Has(folder + name)) announcements[name] = FeedbackPlayer.OfSound(App, folder + name);
        Node.Attach(new Listener(EventTypeName.ANNOUNCE_VOICE, OnPlayAnnounce));
    }

    protected override void OnDestroy() => currentFeedbacks?.Stop();

    void OnPlayAnnounce(UEvent e)
    {
        if (e.eventParams is string name && announcements.TryGetValue(name, out var announcement)) announceFeedbacks.Enqueue(announcement);
    }

    protected override void OnUpdate(float time)
    {
        if (currentFeedbacks is { IsPlaying: true } || !announceFeedbacks.TryDequeue(out currentFeedbacks)) return;
        currentFeedbacks.Play();
    }
}
