using System.Collections;

namespace Velmora.Online;

/// <summary>What a room, or a player in it, has: whole numbers, yes or no, and texts, by their names.</summary>
public sealed class Properties : IEnumerable<KeyValuePair<string, object>>
{
    readonly Dictionary<string, object> values = [];

    public int Count => values.Count;

    /// <summary>int, long, bool or text; null: there is none. Changing it changes this copy alone.</summary>
    public object? this[string key]
    {
        get => values.GetValueOrDefault(key);
        set
        {
            if (value is null) values.Remove(key);
            else if (value is int or long or bool or string) values[key] = value;
            else throw new ArgumentException($"a property can't be a {value.GetType().Name}");
        }
    }

    public void Add(string key, object value) => this[key] = value;

    public bool Has(string key) => values.ContainsKey(key);

    public int Int(string key, int missing = 0) => values.GetValueOrDefault(key) switch { int n => n, long n => (int)Math.Clamp(n, int.MinValue, int.MaxValue), _ => missing };

    public long Long(string key, long missing = 0) => values.GetValueOrDefault(key) switch { int n => n, long n => n, _ => missing };

    public bool Is(string key) => values.GetValueOrDefault(key) is true;

    public string Text(string key, string missing = "") => values.GetValueOrDefault(key) as string ?? missing;

    public void Take(Properties changed)
    {
        foreach (var (key, value) in changed) this[key] = value;
    }

    public IEnumerator<KeyValuePair<string, object>> GetEnumerator() => values.GetEnumerator();

    IEnumerator IEnumerable.GetEnumerator() => GetEnumerator();
}
