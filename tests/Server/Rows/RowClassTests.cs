/*
 * Compares the row classes, found by reflection, with two things that have to keep up with them:
 * RowPolicy and the list of names in kinds.txt. The names are collected recursively from the
 * serializer's own metadata, so they are those that appear in the stored JSON.
 */
using System.Text.Json.Serialization.Metadata;

namespace Velmora.Server.Tests.Rows;

public sealed class RowClassTests
{
    static readonly Type[] rowTypes =
    [
        .. typeof(Account).Assembly.GetTypes().Concat(typeof(RowStore).Assembly.GetTypes())
            .Where(static type => type.IsAssignableTo(typeof(IRow)) && !type.IsAbstract)
    ];

    /// <summary>
    /// The test relies on RowPolicy.Get throwing for a class without an entry, as the result itself
    /// isn't examined.
    /// </summary>
    [Fact]
    public void Every_row_class_has_an_entry_in_RowPolicy() =>
        Assert.All(rowTypes, static type => RowPolicy.Get(GetClassName(type)));

    /// <summary>
    /// The database stores rows by the names in kinds.txt. If a class or a field is renamed, all players lose the data
    /// in it.
    /// </summary>
    [Fact]
    public void Row_classes_and_their_fields_keep_their_names()
    {
        const string Renew = "VELMORA_RENEW";
        string file = Path.Combine(Sim.DataFolder.Find(), "..", "tests", "Server", "Rows", "kinds.txt");
        string[] recordedNames = File.ReadAllLines(file);
        string[] currentNames = [.. rowTypes.SelectMany(GetNames).Distinct().Order(StringComparer.Ordinal)];
        // This comes before the file is written, so renewing can add names but can't drop a
        // recorded one.
        Assert.Empty(recordedNames.Except(currentNames));
        if (Environment.GetEnvironmentVariable(Renew) != null) File.WriteAllLines(file, currentNames);
        else Assert.True(recordedNames.Length == currentNames.Length,
            $"New names: {string.Join(", ", currentNames.Except(recordedNames))}. "
            + $"Run this test with {Renew}=1 to add them to kinds.txt. They can't change later.");
    }

    static string GetClassName(Type type) => (string)type.GetProperty("Class")!.GetValue(null)!;

    /// <summary>
    /// Yields the class name itself, then a path for each field, such as "Class.field" and
    /// "Class.field.inner".
    /// </summary>
    static IEnumerable<string> GetNames(Type type) =>
        GetFields(type, []).Select(field => $"{GetClassName(type)}.{field}").Prepend(GetClassName(type));

    /// <param name="containingTypes">the types that contain this one; a season contains other seasons</param>
    static IEnumerable<string> GetFields(Type type, Type[] containingTypes)
    {
        var info = CloudJson.Options.GetTypeInfo(type);
        // Lists and dictionaries add no level of their own: the fields of their elements follow
        // directly after the name of the list.
        if (info.ElementType is { } element) return GetFields(element, containingTypes);
        // Simple values have no inner fields. A type that contains itself is not entered a second
        // time, or the recursion wouldn't end.
        if (info.Kind != JsonTypeInfoKind.Object || containingTypes.Contains(type)) return [];
        return info.Properties.Where(static field => field.Get != null).SelectMany(field =>
            GetFields(field.PropertyType, [.. containingTypes, type])
                .Select(innerField => $"{field.Name}.{innerField}").Prepend(field.Name));
    }
}
