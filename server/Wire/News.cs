using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// What the servers of a cluster tell each other about changes that have been stored. The sender gets its own news, too, and a single server gets
/// only those.
/// </summary>
sealed class News
{
    readonly Dictionary<string, Action<JsonElement>> listeners = [];

    /// <summary>Sends it to the other machines. Null: there are none.</summary>
    public Func<string, Task>? Pass { private get; set; }

    /// <summary>Raised when this server may have missed news.</summary>
    public event Action? Missed;

    public void Miss() => Missed?.Invoke();

    public void Hear<T>(Action<T> listener) =>
        listeners[typeof(T).Name] = listeners.GetValueOrDefault(typeof(T).Name) + (body => listener(CloudJson.Read<T>(body)));

    public void Hear(string text)
    {
        var notice = JsonSerializer.Deserialize<Notice>(text, CloudJson.Options)!;
        if (listeners.TryGetValue(notice.Name, out var listener)) listener(notice.Body);
    }

    /// <summary>Sends news when the change has been committed, and never if it fails.</summary>
    public Task Say<T>(Work work, T what)
    {
        string text = Text(what);
        work.AfterCommit(() =>
        {
            _ = Pass?.Invoke(text);
            Hear(text);
        });
        return Task.CompletedTask;
    }

    /// <summary>Sends a message to the other machines, at once.</summary>
    public void SayElsewhere<T>(T what)
    {
        if (Pass is { } pass) _ = pass(Text(what));
    }

    static string Text<T>(T what) => JsonSerializer.Serialize(new Notice(typeof(T).Name, CloudJson.Write(what)), CloudJson.Options);
}
