using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// Events that show how players use the client. There is no analytics service yet, so they are written to
/// this device's log, in the format that the service would receive.
/// </summary>
public static class Analytics
{
    static readonly PerGame<Action<string, Dictionary<string, object>>> current = new(static () =>
        static (name, properties) => Engine.Log.Message(name + " " + JsonSerializer.Serialize(properties)));

    /// <summary>Receives the name and the properties of each event.</summary>
    public static Action<string, Dictionary<string, object>> Track
    {
        get => current.Value;
        set => current.Value = value;
    }

    /// <summary>Assigns all later events to this player. An empty ID means that nobody is signed in.</summary>
    public static void SetPlayer(string id, string name) =>
        Track("#user", new() { ["#user_id"] = id, ["#user_name"] = name });
}
