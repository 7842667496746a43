using System.Reflection;
using Velmora.Running;

namespace Velmora.Client.Tests;

/// <summary>
/// Searches the memory of a client for certain words, and returns where they are. It looks only into collections and
/// the client's own classes.
/// </summary>
static class MemorySearch
{
    const BindingFlags All =
        BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.DeclaredOnly;

    static readonly Type[] ignored = [typeof(Delegate), typeof(Node), typeof(Component), typeof(Scene),
        typeof(Secrets)];

    /// <summary>
    /// Returns whether to search objects of this type. Scenes are left out, because their data disappear when they
    /// close. <see cref="DeviceStorage{T}"/> and <see cref="Secrets"/> keep data until the same player signs in again.
    /// </summary>
    static bool IsSearched(Type type) => !Array.Exists(ignored, kind => kind.IsAssignableFrom(type))
        && !(type.IsGenericType && type.GetGenericTypeDefinition() == typeof(DeviceStorage<>))
        && (type.Assembly.GetName().Name is "Velmora.Client" or "Velmora.Rules" or "Velmora.Running"
            || type.Namespace?.StartsWith("System.Collections") == true
            || type.IsArray || type.Namespace == "System" && type.IsGenericType);

    public static IEnumerable<string> Of(GameInstance game, params string[] words)
    {
        var seen = new HashSet<object>(ReferenceEqualityComparer.Instance);
        var left = new Queue<(string Path, object Thing)>();
        foreach (object shelf in typeof(GameInstance).GetProperties(All).Select(shelf => shelf.GetValue(game)!))
        {
            object?[] held = (object?[])Read(shelf, "held");
            for (int place = 0; place < held.Length; place++)
                Visit(names.Value.GetValueOrDefault(place, "another"), held[place]);
        }
        while (left.TryDequeue(out var next))
        {
            if (next.Thing is string text)
            {
                if (Array.Exists(words, text.Contains)) yield return $"{next.Path}: {text}";
                continue;
            }
            var type = next.Thing.GetType();
            if (type.IsPrimitive || type.IsPointer || !IsSearched(type) || !type.IsValueType && !seen.Add(next.Thing))
                continue;
            if (next.Thing is Array { Rank: 1 } all)
            {
                for (int i = 0; i < all.Length; i++) Visit(next.Path, all.GetValue(i));
                continue;
            }
            for (var declaring = type; declaring != null; declaring = declaring.BaseType)
                foreach (var field in declaring.GetFields(All).Where(static field => !field.FieldType.IsPointer))
                    Visit($"{next.Path}.{field.Name}", field.GetValue(next.Thing));
        }

        void Visit(string path, object? thing)
        {
            if (thing != null) left.Enqueue((path, thing));
        }
    }

    /// <summary>The names of the static fields that contain a client's data, by their index.</summary>
    static readonly Lazy<Dictionary<int, string>> names = new(static () => typeof(MenuManager).Assembly.GetTypes()
        .Where(static type => !type.ContainsGenericParameters)
        .SelectMany(static type => type.GetFields(UnusedTypeFinder.OwnMembers))
        .Where(static field => field.IsStatic && field.IsInitOnly && field.FieldType.Name.StartsWith("Per")
            && field.FieldType.Assembly == typeof(GameInstance).Assembly)
        .ToDictionary(static field => (int)Read(field.GetValue(null)!, "place"),
            static field => $"{field.DeclaringType!.Name}.{field.Name}"));

    static object Read(object thing, string field)
    {
        var type = thing.GetType();
        while (type.GetField(field, All) == null) type = type.BaseType!;
        return type.GetField(field, All)!.GetValue(thing)!;
    }
}
