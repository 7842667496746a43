/*
 * Fails with a list of members and types that seem to have no user. Members are judged by text:
 * their names are looked up in word counts taken from the source folders. Types come from
 * Unused.Types, which gets the same assemblies. Both results then pass through filters that let go
 * what carries an attribute with a reason or is reached without its name in code. The counts are
 * built first, since the filters read them.
 */
using System.Reflection;
using System.Text.RegularExpressions;
using Velmora.Engine;
using Velmora.Running;
using Velmora.Screen.Storage;

namespace Velmora.Client.Tests;

public sealed partial class GameTests
{
    /// <summary>Or says why it stays: partners know it, or all players' machines have agreed on it.</summary>
    [Fact]
    public void What_nobody_uses_is_gone()
    {
        string root = Path.Combine(DataPath.Root, "..");
        // Two counts are kept because tests are no users of public members. A public method that
        // only a test calls has count 1 here and is reported; a non-public one has 2 in the other
        // count and stays.
        var words = WordsOf("platform", "sim", "rules", "server", "client", "trials", "tools");
        var withTests = WordsOf("platform", "sim", "rules", "server", "client", "trials", "tools", "tests");
        // Names in data may stand inside longer strings. A value such as "Velmora.Sim.Grass" gives
        // three words, so the type name Grass is found.
        var data = Directory.EnumerateFiles(DataPath.Root, "*.json", SearchOption.AllDirectories).SelectMany(File.ReadLines)
            .SelectMany(static line => Word().Matches(line)).Select(static word => word.Value).ToHashSet();
        const BindingFlags own = BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.Static | BindingFlags.Instance | BindingFlags.DeclaredOnly;
        // A count of exactly 1 is the declaration itself. Names that are not plain words, such as
        // ".ctor", have count 0 and are passed over; overloads share a name, so two of them
        // already count 2.
        string[] unused = [.. Assemblies().SelectMany(static assembly => assembly.GetTypes()).SelectMany(static type => type.GetMembers(own))
            .Where(member => (IsInternal(member) ? withTests : words).GetValueOrDefault(member.Name) == 1 && !SaysWhy(member) && !IsUsedUnnamed(member))
            .Select(static member => $"{member.DeclaringType}.{member.Name}"),
            .. Unused.Types(Assemblies()).Where(type => !SaysWhy(type) && !IsNamed(type)).Select(static type => type.FullName!)];
        Assert.True(unused.Length == 0, "Nobody uses these:\n" + string.Join('\n', unused));

        // Lines that start with a comment are skipped, or a mention in a summary would count as a
        // use. Words in strings, and in comments that follow code, do count.
        Dictionary<string, int> WordsOf(params string[] folders) =>
            folders.SelectMany(folder => Directory.EnumerateFiles(Path.Combine(root, folder), "*.cs", SearchOption.AllDirectories))
                .SelectMany(File.ReadLines).Where(static line => !line.AsSpan().TrimStart().StartsWith("//"))
                .SelectMany(static line => Word().Matches(line)).CountBy(static word => word.Value).ToDictionary();

        // By data, by the table that it opens with, by tools. Of constants and static classes each member is looked for by itself.
        bool IsNamed(Type type) => data.Contains(type.Name) || type.IsAssignableTo(typeof(Panel)) || type is { IsAbstract: true, IsSealed: true }
            || type.IsEnum && words[type.Name] > 1 || type.Namespace?.StartsWith(nameof(Velmora)) != true || type.Namespace == typeof(Trials.Law).Namespace;

        // What tests need to look in is internal: of all else they are no users.
        static bool IsInternal(MemberInfo member) => member switch
        {
            MethodBase method => !method.IsPublic, FieldInfo field => !field.IsPublic, PropertyInfo { GetMethod: { } read } => !read.IsPublic, _ => false
        };

        // Climbs through the declaring types, so an attribute on a type also covers its members
        // and nested types. The climb ends at null above an outermost type.
        static bool SaysWhy(MemberInfo? member) =>
            member != null && (member.IsDefined(typeof(ForPartnersAttribute)) || member.IsDefined(typeof(UnreadAttribute)) || SaysWhy(member.DeclaringType));

        // By the platform, by other programs, or by place.
        static bool IsUsedUnnamed(MemberInfo member) => member switch
        {
            MethodInfo { DeclaringType: { } type } => ((MethodInfo)member).IsVirtual || type.Name == "EventRaising"
                || type.GetInterfaces().Any(way => way.GetMethod(member.Name) != null),
            PropertyInfo property => property.GetMethod is { IsVirtual: true }
                || property.DeclaringType!.GetConstructors().Any(made => made.GetParameters().Any(part => part.Name == property.Name)),
            FieldInfo field => !field.DeclaringType!.IsAssignableTo(typeof(Asset)),
            _ => false
        };
    }

    [GeneratedRegex(@"\w+")] private static partial Regex Word();
}
