namespace Velmora.Rules;

/// <summary>A property of a room or of a player in it: its name, and how its value is read and written.</summary>
/// <param name="Read">converts the stored value, which is null if the property is missing</param>
public sealed record PropertyKey<T>(string Name, Func<object?, T> Read, Func<T, object> Write);

public static class PropertyKey
{
    public static PropertyKey<bool> Flag(string name) =>
        new(name, static value => value is true, static value => value);

    /// <summary>A boolean for searches, which can only compare numbers.</summary>
    public static PropertyKey<bool> SearchableFlag(string name) =>
        new(name, static value => value is 1 or 1L, static value => value ? 1 : 0);

    public static PropertyKey<int> Number(string name, int defaultValue = 0) =>
        new(name, value => value switch
        {
            int n => n,
            long n => (int)Math.Clamp(n, int.MinValue, int.MaxValue),
            _ => defaultValue
        }, static value => value);

    /// <summary>A 64-bit number; 0 if it hasn't been set.</summary>
    public static PropertyKey<long> LongNumber(string name) =>
        new(name, static value => value switch { int n => n, long n => n, _ => 0 }, static value => value);

    public static PropertyKey<string> Text(string name) =>
        new(name, static value => value as string ?? "", static value => value);

    /// <summary>A list of IDs, usually of accounts.</summary>
    public static PropertyKey<string[]> IdList(string name, char separator = '&') =>
        new(name, value => (value as string ?? "").Split(separator, StringSplitOptions.RemoveEmptyEntries),
            value => string.Join(separator, value));

    public static PropertyKey<T> Enumeration<T>(string name, T defaultValue = default) where T : struct, Enum =>
        new(name, value => value is int n && Enum.IsDefined((T)(object)n) ? (T)(object)n : defaultValue,
            static value => Convert.ToInt32(value));

    public static T Get<T>(this Properties properties, PropertyKey<T> key) => key.Read(properties[key.Name]);
    public static T Get<T>(this Properties properties, PropertyKey<T> key, T defaultValue) =>
        properties.Has(key) ? properties.Get(key) : defaultValue;
    public static bool Has<T>(this Properties properties, PropertyKey<T> key) => properties.Has(key.Name);
    public static void Add<T>(this Properties properties, PropertyKey<T> key, T value) =>
        properties[key.Name] = key.Write(value);
}
