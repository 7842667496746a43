using System.Reflection;
using Velmora.Running;

namespace Velmora.Client.Tests;

/// <summary>
/// Searches the memory of a client for certain words, and returns where they are. It looks only into collections and
/// the client's own classes.
/// </summary>
static class MemorySearch
{
    const BindingFlags Members =
        BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.DeclaredOnly;

    static readonly Type[] ignoredTypes = [typeof(Delegate), typeof(Node), typeof(Component), typeof(Scene),
        typeof(Secrets)];

    /// <summary>
    /// Returns whether to search objects of this type. Scenes are left out, because their data disappear when they
    /// close. <see cref="DeviceStorage{T}"/> and <see cref="Secrets"/> keep data until the same player signs in again.
    /// </summary>
    static bool IsSearched(Type type) => !Array.Exists(ignoredTypes, ignoredType => ignoredType.IsAssignableFrom(type))
        && !(type.IsGenericType && type.GetGenericTypeDefinition() == typeof(DeviceStorage<>))
        && (type.Assembly.GetName().Name is "Velmora.Client" or "Velmora.Rules" or "Velmora.Running"
            || type.Namespace?.StartsWith("System.Collections") == true
            || type.IsArray || type.Namespace == "System" && type.IsGenericType);

    public static IEnumerable<string> Find(GameInstance game, params string[] words)
    {
        var visitedObjects = new HashSet<object>(ReferenceEqualityComparer.Instance);
        var queue = new Queue<(string Path, object Value)>();
        foreach (object store in typeof(GameInstance).GetProperties(Members).Select(store => store.GetValue(game)!))
        {
            object?[] values = (object?[])ReadField(store, "values");
            for (int index = 0; index < values.Length; index++)
                Visit(fieldNames.Value.GetValueOrDefault(index, "unknown field"), values[index]);
        }
        while (queue.TryDequeue(out var item))
        {
            if (item.Value is string text)
            {
                if (Array.Exists(words, text.Contains)) yield return $"{item.Path}: {text}";
                continue;
            }
            var type = item.Value.GetType();
            if (type.IsPrimitive || type.IsPointer || !IsSearched(type)) continue;
            if (!type.IsValueType && !visitedObjects.Add(item.Value)) continue;
            if (item.Value is Array { Rank: 1 } array)
            {
                for (int i = 0; i < array.Length; i++) Visit(item.Path, array.GetValue(i));
                continue;
            }
            for (var declaringType = type; declaringType != null; declaringType = declaringType.BaseType)
                foreach (var field in declaringType.GetFields(Members).Where(static f => !f.FieldType.IsPointer))
                    Visit($"{item.Path}.{field.Name}", field.GetValue(item.Value));
        }

        void Visit(string path, object? value)
        {
            if (value != null) queue.Enqueue((path, value));
        }
    }

    /// <summary>Names of the static fields with a client's data, by index in the <see cref="GameInstance"/>.</summary>
    static readonly Lazy<Dictionary<int, string>> fieldNames = new(static () => typeof(MenuManager).Assembly.GetTypes()
        .Where(static type => !type.ContainsGenericParameters)
        .SelectMany(static type => type.GetFields(UnusedTypeFinder.DeclaredMembers))
        .Where(static field => field.IsStatic && field.IsInitOnly && field.FieldType.Name.StartsWith("Per")
            && field.FieldType.Assembly == typeof(GameInstance).Assembly)
        .ToDictionary(static field => (int)ReadField(field.GetValue(null)!, "index"),
            static field => $"{field.DeclaringType!.Name}.{field.Name}"));

    static object ReadField(object owner, string fieldName)
    {
        var type = owner.GetType();
        while (type.GetField(fieldName, Members) == null) type = type.BaseType!;
        return type.GetField(fieldName, Members)!.GetValue(owner)!;
    }
}
