/*
 * Guards the names under which rows are stored. Reflection collects the row types, and the tests
 * compare their class and field names with kinds.txt and look up each class in Rights. A new row
 * type is therefore covered without being listed here.
 */
using System.Text.Json.Serialization.Metadata;

namespace Velmora.Server.Tests.Rows;

public sealed class KindTests
{
    static readonly Type[] kinds = [.. ((Type[])[typeof(Account), typeof(RowStore)]).SelectMany(static one => one.Assembly.GetTypes())
        .Where(static type => type.IsAssignableTo(typeof(IRow)) && !type.IsAbstract)];

    [Fact]
    public void Whatever_is_kept_has_its_line_in_Rights() => Assert.All(kinds, static kind => Rights.Line(ClassOf(kind)));

    /// <summary>By the names in kinds.txt rows lie in the database. Who calls one otherwise takes it from everybody.</summary>
    [Fact]
    public void Kinds_and_their_fields_keep_their_names()
    {
        const string Renew = "VELMORA_RENEW";
        string file = Path.Combine(Sim.DataFolder.Find(), "..", "tests", "Server", "Rows", "kinds.txt");
        string[] known = File.ReadAllLines(file);
        // Gives the class itself and then its fields, as in "A", "A.b", "A.b.c". Ordinal order
        // keeps the file the same on every machine.
        string[] now = [.. kinds.SelectMany(static kind => FieldsOf(kind, []).Select(field => $"{ClassOf(kind)}.{field}").Prepend(ClassOf(kind)))
            .Distinct().Order(StringComparer.Ordinal)];
        // Stands before the renewal, so a lost or changed name fails even with the variable set;
        // renewing can only add names.
        Assert.Empty(known.Except(now));
        if (Environment.GetEnvironmentVariable(Renew) != null) File.WriteAllLines(file, now);
        else Assert.True(known.Length == now.Length, $"{string.Join(", ", now.Except(known))} is new. With {Renew}=1 this test notes it, for ever.");
    }

    static string ClassOf(Type kind) => (string)kind.GetProperty("Class")!.GetValue(null)!;

    /// <param name="around">in which it stands: a season holds others</param>
    static IEnumerable<string> FieldsOf(Type type, Type[] around)
    {
        // Goes by the serializer's view of the type, so the names are those written to JSON. A
        // list counts as its element, and a type already on the way down ends the descent, which
        // would otherwise never stop for types that hold themselves.
        var info = CloudJson.Options.GetTypeInfo(type);
        if (info.ElementType is { } element) return FieldsOf(element, around);
        return info.Kind != JsonTypeInfoKind.Object || around.Contains(type) ? [] : info.Properties.Where(static field => field.Get != null)
            .SelectMany(field => FieldsOf(field.PropertyType, [.. around, type]).Select(inside => $"{field.Name}.{inside}").Prepend(field.Name));
    }
}
