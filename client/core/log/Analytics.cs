using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// Events that tell how the game is played. The platform that counts them isn't there: they stand in this device's diary, in the
/// form in which it would get them.
/// </summary>
public static class Analytics
{
    static readonly PerGame<Action<string, Dictionary<string, object>>> own = new(static () =>
        static (name, properties) => Engine.Log.Message(name + " " + JsonSerializer.Serialize(properties)));

    /// <summary>Where they go.</summary>
    public static Action<string, Dictionary<string, object>> Track { get => own.Value; set => own.Value = value; }

    /// <summary>Whatever is told from here on is about him. Empty: nobody plays any more.</summary>
    public static void About(string id, string name) => Track("#user", new() { ["#user_id"] = id, ["#user_name"] = name });
}
