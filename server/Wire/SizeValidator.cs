/*
 * Turns the limits declared on a message type into a delegate by reflection and keeps it per type,
 * so that later checks needn't look for attributes again. One GetRule builds the rule of a class
 * from its members, the other that of a single member; they call each other down through nested
 * classes and list entries. Register builds the rule before there is a value, so a missing limit
 * shows up there. Without it, the first Check of that type would throw the
 * InvalidOperationException.
 */
using System.Collections;
using System.Collections.Concurrent;
using System.Reflection;
using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>Checks requests against the maximum sizes of their fields, see <see cref="MaxSizeAttribute"/>.</summary>
static class SizeValidator
{
    /// <summary>Throws if a value is too large.</summary>
    delegate void Rule(object? value);

    static readonly ConcurrentDictionary<Type, Rule> rules = [];
    /// <summary>
    /// Marks types that have nothing to check. Members are compared with it and then left out, so
    /// return this instance, not another empty delegate.
    /// </summary>
    static readonly Rule unlimited = static _ => { };

    /// <exception cref="InvalidOperationException">A field, or something inside it, has no maximum size.</exception>
    public static void Register(Type message) => GetRule(message);

    /// <exception cref="CloudException">A value is too large.</exception>
    public static void Check(object message) => GetRule(message.GetType())(message);

    /// <summary>
    /// The factory calls GetOrAdd again for nested types, which works because it runs outside the
    /// dictionary's locks. If it throws, nothing is stored, and the next call throws again.
    /// </summary>
    static Rule GetRule(Type type) => rules.GetOrAdd(type, static type =>
    {
        // In a struct, a missing field would be null, and nobody would notice it.
        if (type is { IsValueType: true, Namespace: not nameof(System) }
            && type.GetConstructors().Any(static constructor => constructor.GetParameters().Length > 0))
            throw new InvalidOperationException($"{type.Name} is a struct. Requests may only contain classes");
        // An attribute on a record's parameter belongs to the parameter, not to the property, so
        // limits are searched on both. A name without parameters gives an empty sequence.
        var parameters = type.GetConstructors().SelectMany(static constructor => constructor.GetParameters())
            .ToLookup(static p => p.Name);
        var properties = type.GetProperties(BindingFlags.Public | BindingFlags.Instance)
            .Where(p => !p.IsDefined(typeof(JsonIgnoreAttribute)) && (p.CanWrite || parameters.Contains(p.Name)))
            .Select(p => (Read: (Func<object, object?>)p.GetValue,
                Rule: GetRule(p.PropertyType, FindMaxSize([p, .. parameters[p.Name]]), $"{type.Name}.{p.Name}")));
        var fields = type.GetFields(BindingFlags.Public | BindingFlags.Instance)
            .Select(f => (Read: (Func<object, object?>)f.GetValue,
                Rule: GetRule(f.FieldType, FindMaxSize([f]), $"{type.Name}.{f.Name}")));
        // ToArray runs the lazy queries here, so a missing limit throws while the rule is built,
        // not during a check.
        var limitedMembers = properties.Concat(fields).Where(static member => member.Rule != unlimited).ToArray();
        return limitedMembers.Length == 0 ? unlimited : value =>
        {
            if (value == null) return;
            foreach (var (read, rule) in limitedMembers) rule(read(value));
        };
    });

    static MaxSizeAttribute? FindMaxSize(ICustomAttributeProvider[] declarations) =>
        declarations.SelectMany(static declaration => declaration.GetCustomAttributes(typeof(MaxSizeAttribute), false))
            .Cast<MaxSizeAttribute>().FirstOrDefault();

    static Rule GetRule(Type type, MaxSizeAttribute? maxSize, string fieldName)
    {
        type = Nullable.GetUnderlyingType(type) ?? type;
        if (type == typeof(bool) || type == typeof(Guid) || type.IsEnum) return unlimited;
        bool isList = type != typeof(string) && type != typeof(Properties) && type.IsAssignableTo(typeof(IEnumerable));
        bool hasSize = type.IsPrimitive || type == typeof(string) || type == typeof(Properties)
            || type == typeof(JsonElement);
        // A nested class needs no limit of its own, because its members have theirs.
        if (!isList && !hasSize) return GetRule(type);
        if (maxSize is not { Value: >= 0 })
            throw new InvalidOperationException($"{fieldName} has no maximum size. Add [MaxSize(…)]");
        if (!isList || type == typeof(byte[]))
            return value => ThrowIfTooLarge(GetSize(value) > maxSize.Value, fieldName, maxSize.Value);
        // Each becomes the limit of the entries: with Value 10 and Each 20, a string list may have
        // 10 entries of 20 characters. For a dictionary, the last type argument is that of the
        // values.
        var entryRule = GetRule(type.GetElementType() ?? type.GetGenericArguments()[^1], new(maxSize.Each),
            fieldName + "[]");
        return value =>
        {
            if (value is not ICollection list) return;
            // Checked first, so that the loops below run over at most the permitted number of
            // entries.
            ThrowIfTooLarge(list.Count > maxSize.Value, fieldName, maxSize.Value);
            foreach (string key in (value as IDictionary)?.Keys.OfType<string>() ?? [])
                ThrowIfTooLarge(key.Length > MaxSize.Id, fieldName, MaxSize.Id);
            // Enumerating a dictionary gives key-value pairs, which are never null, so only other
            // lists are searched.
            if (value is not IDictionary && list.Cast<object?>().Contains(null))
                throw new CloudException(CloudError.BadRequest, $"{fieldName} has an empty entry");
            foreach (object? entry in (value as IDictionary)?.Values ?? list) entryRule(entry);
        };
    }

    /// <summary>
    /// Numbers count by magnitude: with a maximum of 100, both 101 and -101 are refused. Converting
    /// to double first keeps Math.Abs from overflowing for the smallest long.
    /// </summary>
    static double GetSize(object? value) => value switch
    {
        null => 0,
        string text => text.Length,
        byte[] bytes => bytes.Length,
        Properties properties => properties.Size,
        JsonElement json => Limits.GetJsonLength(json),
        _ => Math.Abs(Convert.ToDouble(value))
    };

    static void ThrowIfTooLarge(bool isTooLarge, string fieldName, long max)
    {
        if (isTooLarge) throw new CloudException(CloudError.TooLarge,
            $"{fieldName} is too large. The maximum is {max}");
    }
}
