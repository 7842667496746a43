using System.Collections;
using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// A collection of the signed-in player that the server doesn't have yet. This device stores it, so it survives a
/// restart.
/// </summary>
sealed class DeviceStorage<T>(string name) where T : class, ICollection, new()
{
    T? value;
    string key = "";

    /// <summary>The collection of the signed-in player.</summary>
    public T Value
    {
        get
        {
            string currentKey = $"{name}-{UserManager.Instance.ObjectId}";
            if (value != null && key == currentKey) return value;
            value = Parse(DeviceStorage.Preferences?.GetText(currentKey) ?? "") ?? new();
            key = currentKey;
            return value;
        }
    }

    /// <summary>Returns null if nothing is stored, or if this version can't read it.</summary>
    static T? Parse(string stored)
    {
        try { return stored == "" ? null : JsonSerializer.Deserialize<T>(stored); }
        catch (JsonException error)
        {
            Engine.Log.Error($"Ignored unsent data that another version has saved: {error.Message}\n{stored}");
            return null;
        }
    }

    public void Save()
    {
        if (DeviceStorage.Preferences is not { } preferences) return;
        var currentValue = Value;                       // also updates the key
        if (currentValue.Count == 0) preferences.Delete(key);
        else preferences.SetText(key, JsonSerializer.Serialize(currentValue));
        // Write the file at once, because the client may exit at any moment.
        preferences.Save();
    }

    /// <summary>Removes the collection from memory. It remains stored on this device.</summary>
    public void DropCache() => value = null;
}

static class DeviceStorage
{
    static readonly PerGame<Preferences?> preferences = new();

    /// <summary>The file that stores all these collections; null before the client has opened it.</summary>
    public static Preferences? Preferences { get => preferences.Value; set => preferences.Value = value; }
}
