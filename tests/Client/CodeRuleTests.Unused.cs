using System.Reflection;
using System.Text.RegularExpressions;
using Velmora.Engine;
using Velmora.Running;
using Velmora.Screen.Storage;

namespace Velmora.Client.Tests;

public sealed partial class CodeRuleTests
{
    /// <summary>
    /// An unused member may stay if an attribute says why: partners rely on its name
    /// (<see cref="PartnerApiAttribute"/>), or clients rely on the order of the fields (<see cref="UnreadAttribute"/>).
    /// </summary>
    [Fact]
    public void Code_contains_no_unused_types_or_members()
    {
        string root = Path.Combine(DataPath.Root, "..");
        var wordCounts = CountWords("platform", "sim", "rules", "server", "client", "trials", "tools");
        var allWordCounts = CountWords("platform", "sim", "rules", "server", "client", "trials", "tools", "tests");
        var dataWords = Directory.EnumerateFiles(DataPath.Root, "*.json", SearchOption.AllDirectories)
            .SelectMany(File.ReadLines)
            .SelectMany(static line => WordPattern().Matches(line)).Select(static word => word.Value).ToHashSet();
        var members = GetAssemblies().SelectMany(static assembly => assembly.GetTypes())
            .SelectMany(static type => type.GetMembers(UnusedTypeFinder.DeclaredMembers))
            .Where(member => (IsInternal(member) ? allWordCounts : wordCounts).GetValueOrDefault(member.Name) == 1
                && !IsKeptOnPurpose(member) && !IsUsedWithoutName(member));
        var types = UnusedTypeFinder.FindUnusedTypes(GetAssemblies())
            .Where(type => !IsKeptOnPurpose(type) && !IsFoundByName(type));
        string[] unused =
        [
            .. members.Select(static member => $"{member.DeclaringType}.{member.Name}"),
            .. types.Select(static type => type.FullName!)
        ];
        Assert.True(unused.Length == 0, "Unused:\n" + string.Join('\n', unused));

        Dictionary<string, int> CountWords(params string[] folders) => folders
            .SelectMany(folder =>
                Directory.EnumerateFiles(Path.Combine(root, folder), "*.cs", SearchOption.AllDirectories))
            .SelectMany(File.ReadLines)
            .Where(static line => !line.AsSpan().TrimStart().StartsWith("//"))
            .SelectMany(static line => WordPattern().Matches(line))
            .CountBy(static word => word.Value)
            .ToDictionary();

        // Data files, screen tables and tools find some types by name, so no compiled code refers to these types.
        // Static classes are left out, because each of their members is checked.
        bool IsFoundByName(Type type) => dataWords.Contains(type.Name) || type.IsAssignableTo(typeof(Panel))
            || type is { IsAbstract: true, IsSealed: true }
            || type.IsEnum && wordCounts[type.Name] > 1 || type.Namespace?.StartsWith(nameof(Velmora)) != true
            || type.Namespace == typeof(Trials.Law).Namespace;

        // Internal members may exist only for tests. Public members must be used outside the tests.
        static bool IsInternal(MemberInfo member) => member switch
        {
            MethodBase method => !method.IsPublic,
            FieldInfo field => !field.IsPublic,
            PropertyInfo { GetMethod: { } getter } => !getter.IsPublic,
            _ => false
        };

        static bool IsKeptOnPurpose(MemberInfo? member) =>
            member != null && (member.IsDefined(typeof(PartnerApiAttribute))
                || member.IsDefined(typeof(UnreadAttribute)) || IsKeptOnPurpose(member.DeclaringType));

        // Some members are used although no other code contains their names. For example, the runtime calls overrides,
        // and code can read the properties of records by position. Of all fields, only those of assets are checked.
        static bool IsUsedWithoutName(MemberInfo member) => member switch
        {
            MethodInfo { DeclaringType: { } type } => ((MethodInfo)member).IsVirtual || type.Name == "EventRaising"
                || type.GetInterfaces().Any(interfaceType => interfaceType.GetMethod(member.Name) != null),
            PropertyInfo property => property.GetMethod is { IsVirtual: true }
                || property.DeclaringType!.GetConstructors()
                    .Any(constructor => constructor.GetParameters().Any(parameter => parameter.Name == property.Name)),
            FieldInfo field => !field.DeclaringType!.IsAssignableTo(typeof(Asset)),
            _ => false
        };
    }

    [GeneratedRegex(@"\w+")] private static partial Regex WordPattern();
}
