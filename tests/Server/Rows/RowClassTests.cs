using System.Text.Json.Serialization.Metadata;

namespace Velmora.Server.Tests.Rows;

public sealed class RowClassTests
{
    static readonly Type[] rowTypes =
    [
        .. typeof(Account).Assembly.GetTypes().Concat(typeof(RowStore).Assembly.GetTypes())
            .Where(static type => type.IsAssignableTo(typeof(IRow)) && !type.IsAbstract)
    ];

    [Fact]
    public void Every_row_class_has_an_entry_in_RowPolicy() =>
        Assert.All(rowTypes, static type => RowPolicy.Get(ClassOf(type)));

    /// <summary>
    /// The database stores rows by the names in kinds.txt. If a class or a field is renamed, all players lose the data
    /// in it.
    /// </summary>
    [Fact]
    public void Row_classes_and_their_fields_keep_their_names()
    {
        const string Renew = "VELMORA_RENEW";
        string file = Path.Combine(Sim.DataFolder.Find(), "..", "tests", "Server", "Rows", "kinds.txt");
        string[] known = File.ReadAllLines(file);
        string[] now = [.. rowTypes.SelectMany(NamesOf).Distinct().Order(StringComparer.Ordinal)];
        Assert.Empty(known.Except(now));
        if (Environment.GetEnvironmentVariable(Renew) != null) File.WriteAllLines(file, now);
        else Assert.True(known.Length == now.Length, $"New names: {string.Join(", ", now.Except(known))}. "
            + $"Run this test with {Renew}=1 to add them to kinds.txt. They can't change later.");
    }

    static string ClassOf(Type type) => (string)type.GetProperty("Class")!.GetValue(null)!;

    static IEnumerable<string> NamesOf(Type type) =>
        FieldsOf(type, []).Select(field => $"{ClassOf(type)}.{field}").Prepend(ClassOf(type));

    /// <param name="around">the types that contain this one; a season contains other seasons</param>
    static IEnumerable<string> FieldsOf(Type type, Type[] around)
    {
        var info = CloudJson.Options.GetTypeInfo(type);
        if (info.ElementType is { } element) return FieldsOf(element, around);
        if (info.Kind != JsonTypeInfoKind.Object || around.Contains(type)) return [];
        return info.Properties.Where(static field => field.Get != null).SelectMany(field =>
            FieldsOf(field.PropertyType, [.. around, type])
                .Select(inside => $"{field.Name}.{inside}").Prepend(field.Name));
    }
}
