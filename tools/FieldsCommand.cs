using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Prints the order in which a record goes over the wire, a field a line.</summary>
static class FieldsCommand
{
    public static int Run(Options options)
    {
        string? name = options.Word();
        options.End();
        var records = typeof(MatchRules).Assembly.GetTypes().Where(t => t.IsValueType && t.IsAssignableTo(typeof(IRecord))).ToArray();
        if (name == null) throw new UsageException($"which record? There are {string.Join(", ", records.Select(r => r.Name).Order())}");
        var record = records.FirstOrDefault(r => r.Name.Equals(name, StringComparison.OrdinalIgnoreCase))
            ?? throw new UsageException($"there is no record {name}");
        foreach (var member in Shape.Of(record).Members) Console.WriteLine(Shape.WireName(member));
        return 0;
    }
}
