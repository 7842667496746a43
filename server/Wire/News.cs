using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// What the machines that share a database tell each other: about changes that have lasted, in the order of these changes.
/// The speaker hears it, too, and a machine alone hears only itself.
/// </summary>
sealed class News
{
    readonly Database database;
    readonly Dictionary<string, Action<JsonElement>> listeners = [];

    public News(Database database)
    {
        this.database = database;
        database.Heard += text =>
        {
            var notice = JsonSerializer.Deserialize<Notice>(text, CloudJson.Options)!;
            if (listeners.TryGetValue(notice.Name, out var listener)) listener(notice.Body);
        };
    }

    public void Hear<T>(Action<T> listener) => listeners[typeof(T).Name] = body => listener(CloudJson.Read<T>(body));

    /// <summary>Others hear it when the change is through, and never if it isn't.</summary>
    public Task Say<T>(Work work, T what) => database.Say(work, Text(what));

    /// <summary>About something that no change belongs to.</summary>
    public Task Say<T>(T what) => database.Say(Text(what));

    static string Text<T>(T what) => JsonSerializer.Serialize(new Notice(typeof(T).Name, CloudJson.Write(what)), CloudJson.Options);
}
