using System.Collections;
using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>What the server hasn't heard from who is signed in. This device keeps it, also when the game ends.</summary>
sealed class Kept<T>(string name) where T : class, ICollection, new()
{
    T? value;
    string key = "";

    /// <summary>Of who is signed in now.</summary>
    public T Value
    {
        get
        {
            string own = $"{name}-{UserManager.Instance.ObjectId}";
            if (value == null || key != own)
                (key, value) = (own, Kept.Device?.GetText(own) is { Length: > 0 } text ? JsonSerializer.Deserialize<T>(text)! : new());
            return value;
        }
    }

    public void Save()
    {
        if (Kept.Device is not { } device) return;
        if (Value.Count == 0) device.Delete(key);
        else device.SetText(key, JsonSerializer.Serialize(value));
        device.Save();                                                      // the game may end in a second
    }

    public void Clear() => value = null;
}

static class Kept
{
    static readonly PerGame<Preferences?> device = new();

    public static Preferences? Device { get => device.Value; set => device.Value = value; }
}
