using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// What the machines that share a database tell each other, about changes that have lasted. The speaker hears it, too, and a
/// machine alone hears only itself.
/// </summary>
sealed class News
{
    readonly Dictionary<string, Action<JsonElement>> listeners = [];

    /// <summary>Takes it to the others.</summary>
    public Func<string, Task> Pass { get; set; } = static _ => Task.CompletedTask;

    /// <summary>The others may have said something that this machine hasn't heard.</summary>
    public event Action? Missed;

    public void Miss() => Missed?.Invoke();

    public void Hear<T>(Action<T> listener) =>
        listeners[typeof(T).Name] = listeners.GetValueOrDefault(typeof(T).Name) + (body => listener(CloudJson.Read<T>(body)));

    public void Hear(string text)
    {
        var notice = JsonSerializer.Deserialize<Notice>(text, CloudJson.Options)!;
        if (listeners.TryGetValue(notice.Name, out var listener)) listener(notice.Body);
    }

    /// <summary>It is heard when the change is through, and never if it isn't.</summary>
    public Task Say<T>(Work work, T what)
    {
        string text = JsonSerializer.Serialize(new Notice(typeof(T).Name, CloudJson.Write(what)), CloudJson.Options);
        work.AfterCommit(() =>
        {
            _ = Pass(text);
            Hear(text);
        });
        return Task.CompletedTask;
    }
}
