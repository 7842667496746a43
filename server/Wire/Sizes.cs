/*
 * Derives a check for each message type from the attributes on its members, and caches it because
 * reflection over a whole type is slow. The two Of methods alternate: one combines the members of
 * a class, the other handles a single member and returns to the first for nested classes. Learn
 * only builds the check and so reveals members without a limit, while Check also runs it on a
 * message and stops at the first value that is too large.
 */
using System.Collections;
using System.Collections.Concurrent;
using System.Reflection;
using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>The check of requests against the maximum sizes of their fields, see <see cref="MostAttribute"/>.</summary>
static class Sizes
{
    /// <summary>Throws if a value is too large.</summary>
    delegate void Rule(object? value);

    static readonly ConcurrentDictionary<Type, Rule> rules = [];
    /// <summary>
    /// Stands for "nothing to check". Of recognizes it by comparison, and leaves such members out
    /// of the check.
    /// </summary>
    static readonly Rule any = static _ => { };

    /// <exception cref="InvalidOperationException">A field, or something inside it, has no maximum size.</exception>
    public static void Learn(Type message) => Of(message);

    /// <exception cref="CloudException">A value is too large.</exception>
    public static void Check(object message) => Of(message.GetType())(message);

    /// <summary>
    /// Two threads may build the same rule at once, but GetOrAdd keeps one and gives it to both.
    /// </summary>
    static Rule Of(Type type) => rules.GetOrAdd(type, static type =>
    {
        // A missing field of a struct wouldn't be noticed, and would be null.
        if (type is { IsValueType: true, Namespace: not nameof(System) } && type.GetConstructors().Any(static made => made.GetParameters().Length > 0))
            throw new InvalidOperationException($"{type.Name} is a struct. Requests may only contain classes");
        var names = type.GetConstructors().SelectMany(static made => made.GetParameters()).ToLookup(static p => p.Name);
        // A property counts only if it has a setter or a constructor parameter of exactly the same
        // name. Computed properties therefore need no limit.
        var fields = type.GetProperties(BindingFlags.Public | BindingFlags.Instance)
            .Where(p => !p.IsDefined(typeof(JsonIgnoreAttribute)) && (p.CanWrite || names.Contains(p.Name)))
            .Select(p => (Read: (Func<object, object?>)p.GetValue, Rule: Of(p.PropertyType, Named([p, .. names[p.Name]]), $"{type.Name}.{p.Name}")))
            .Concat(type.GetFields(BindingFlags.Public | BindingFlags.Instance)
                .Select(f => (Read: (Func<object, object?>)f.GetValue, Rule: Of(f.FieldType, Named([f]), $"{type.Name}.{f.Name}"))))
            .Where(static field => field.Rule != any).ToArray();
        return fields.Length == 0 ? any : value =>
        {
            if (value == null) return;
            foreach (var (read, rule) in fields) rule(read(value));
        };
    });

    static MostAttribute? Named(ICustomAttributeProvider[] declared) =>
        declared.SelectMany(static one => one.GetCustomAttributes(typeof(MostAttribute), false)).Cast<MostAttribute>().FirstOrDefault();

    static Rule Of(Type type, MostAttribute? most, string where)
    {
        // A boxed nullable is either null or the plain value, so the rule of the underlying type
        // fits both.
        type = Nullable.GetUnderlyingType(type) ?? type;
        if (type == typeof(bool) || type == typeof(Guid) || type.IsEnum) return any;
        bool isList = type != typeof(string) && type != typeof(Properties) && type.IsAssignableTo(typeof(IEnumerable));
        if (!isList && !type.IsPrimitive && type != typeof(string) && type != typeof(Properties) && type != typeof(JsonElement)) return Of(type);
        // Lists need a limit even if their entries don't: a list of Guid without one is refused
        // here.
        if (most is not { Value: >= 0 }) throw new InvalidOperationException($"{where} has no maximum size. Add [Most(…)]");
        // A byte array is measured by its length as a whole, without a rule for each byte.
        if (!isList || type == typeof(byte[])) return value => Refuse(SizeOf(value) > most.Value, where, most.Value);
        // The entries get most.Each as their own limit. If they need one and it is negative, this
        // call throws and names the member with "[]" at the end.
        var each = Of(type.GetElementType() ?? type.GetGenericArguments()[^1], new(most.Each), where + "[]");
        return value =>
        {
            // A missing list is null and passes, like other missing values.
            if (value is not ICollection list) return;
            Refuse(list.Count > most.Value, where, most.Value);
            // String keys have the fixed limit Most.Id, as the attribute's two numbers apply to
            // the entry count and the values.
            foreach (string key in (value as IDictionary)?.Keys.OfType<string>() ?? []) Refuse(key.Length > Most.Id, where, Most.Id);
            if (value is not IDictionary && list.Cast<object?>().Contains(null)) throw new CloudException(Refused.BadRequest, $"{where} has an empty entry");
            foreach (object? one in (value as IDictionary)?.Values ?? list) each(one);
        };
    }

    /// <summary>
    /// The unit depends on the type: characters for text, bytes for arrays, and the absolute value
    /// for numbers. Null counts as 0, so it fits even a maximum of 0.
    /// </summary>
    static double SizeOf(object? value) => value switch
    {
        null => 0,
        string text => text.Length,
        byte[] bytes => bytes.Length,
        Properties all => all.Size,
        JsonElement json => Limits.SizeOf(json),
        _ => Math.Abs(Convert.ToDouble(value))
    };

    /// <summary>
    /// Callers compare with &gt;, so a size equal to the maximum passes: with 20, a text of 20
    /// characters is accepted and one of 21 refused.
    /// </summary>
    static void Refuse(bool isTooLarge, string where, long most)
    {
        if (isTooLarge) throw new CloudException(Refused.TooLarge, $"{where} is too large. The maximum is {most}");
    }
}
