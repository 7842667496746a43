/*
 * Describes the formats of requests, notifications, serialized types and calls between servers as
 * lines of text, and compares them with the lines recorded in formats.txt. AddFormat sorts each
 * type into one of these kinds by reflection, while GetFormat and DescribeFields call each other
 * to follow JSON types into their fields; all of them write into the shared dictionary of formats.
 * The test then checks permanent fields, next the versions of server interfaces, and last that
 * nothing at all differs, unless the record is being renewed.
 */
using System.Reflection;
using System.Text.Json.Serialization.Metadata;
using System.Text.RegularExpressions;
using Orleans;
using Orleans.CodeGeneration;
using Velmora.Server;
using static System.Reflection.BindingFlags;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// Names and formats that must stay the same, because other versions of the client or the server read them.
/// </summary>
public sealed class FormatTests
{
    /// <summary>
    /// Marks formats whose fields can never be renamed or removed, because devices or databases store them, or clients
    /// of any version use them. New fields must be optional.
    /// </summary>
    const string Permanent = "! ";

    /// <summary>
    /// Follows the name of an interface between servers, in the line with its version. Servers with different versions
    /// don't send each other calls.
    /// </summary>
    const string Version = " version";

    /// <summary>
    /// The keys go into the recorded file, so they stay even if a class gets another name. They
    /// can't contain spaces, because the test splits the lines there.
    /// </summary>
    static readonly Dictionary<string, Type> permanentTypes = new()
    {
        ["Envelope"] = typeof(Envelope), ["Response"] = typeof(Response), ["Notification"] = typeof(Notification),
        ["Outbox"] = typeof(QueuedChange), ["UnsyncedField"] = typeof(UnsyncedFields.UnsyncedField),
        ["VerifyVersion.Response"] = typeof(CloudResult)
    };

    /// <summary>The requests that clients of any version send before they ask the player to update.</summary>
    public static readonly HashSet<string> FirstRequests = [nameof(VerifyVersion), nameof(AskRegions)];

    /// <summary>
    /// Each of the three types stands for its whole assembly.
    /// </summary>
    static readonly Type[] types = [.. ((Type[])[typeof(Envelope), typeof(Account), typeof(VelmoraServer)])
        .SelectMany(static type => type.Assembly.GetTypes())];

    /// <summary>
    /// Ordinal order makes the lines independent of culture and of the order in which reflection
    /// returns types, so they can be compared as a sequence.
    /// </summary>
    readonly SortedDictionary<string, string> formats = new(StringComparer.Ordinal);

    [Fact]
    public void Messages_between_versions_keep_their_format()
    {
        string file = Path.Combine(Sim.DataFolder.Find(), "..", "tests", "Client", "core", "cloud", "formats.txt");
        string[] recordedLines = File.ReadAllLines(file);
        foreach (var type in types) AddFormat(type);
        foreach (var (name, type) in permanentTypes) formats[Permanent + name] = DescribeFields(type);
        string[] currentLines = [.. formats.Select(static format => $"{format.Key} {format.Value}")];
        foreach (string line in recordedLines.Where(static line => line.StartsWith(Permanent)))
        {
            // "! Name {...}" splits into "!", "Name" and the rest. A format that has disappeared
            // gives "" and fails. Otherwise each recorded field name must still exist: if {id,
            // count} is recorded, adding note passes, but dropping count fails. Changed types or
            // order are left to the full comparison below.
            string currentFormat = formats.GetValueOrDefault(Permanent + line.Split(' ')[1], "");
            Assert.True(currentFormat != "" && !GetFields(line).Except(GetFields(currentFormat)).Any(),
                $"Other versions use these names, so they can't change:\n{line}");
        }
        foreach (string line in currentLines.Where(static line => line.Contains(Version + ' ')))
        {
            string name = line.Split(Version)[0];
            // Fails only if the calls differ while the line with the version is still the recorded
            // one. After raising 3 to 4, that line is new and the change passes. The dot in
            // GetCalls keeps out interfaces whose names merely begin with this one.
            bool haveCallsChanged = !GetCalls(recordedLines).SequenceEqual(GetCalls(currentLines));
            Assert.False(haveCallsChanged && recordedLines.Contains(line),
                $"Older servers don't know the changed calls. Raise the Version above {name}.");

            IEnumerable<string> GetCalls(string[] lines) => lines.Where(other => other.StartsWith(name + '.'));
        }
        // Renewing comes after the checks above, so it can't record a lost permanent field, or
        // changed calls under an old version.
        if (Environment.GetEnvironmentVariable("VELMORA_RENEW") != null) File.WriteAllLines(file, currentLines);
        else Assert.True(recordedLines.SequenceEqual(currentLines), $"""
            Formats have changed:
            {string.Join('\n', recordedLines.Except(currentLines).Select(static line => "- " + line))}
            {string.Join('\n', currentLines.Except(recordedLines).Select(static line => "+ " + line))}
            Clients and servers of the last version can't read renamed or reordered fields. Keep the old names and the
            old order, or raise LeastVersion in data/online/edition.json. Then record the new formats:
            VELMORA_RENEW=1 ./test --filter FullyQualifiedName~FormatTests
            """);
    }

    void AddFormat(Type type)
    {
        if (GetResponseType(type, typeof(IRequest<>)) is { } responseType)
        {
            // Queued changes are permanent because the Outbox may send them long after they were
            // made, even after a restart.
            bool isPermanent = FirstRequests.Contains(type.Name)
                || GetResponseType(type, typeof(IQueuedChange<>)) != null;
            formats[(isPermanent ? Permanent : "") + type.Name] =
                $"{DescribeFields(type)} -> {GetFormat(responseType)}";
        }
        else if (type.IsClass
            && (type.IsAssignableTo(typeof(INotification)) || type.IsAssignableTo(typeof(IClusterEvent))))
            GetFormat(type);
        // Servers identify these fields by their order.
        else if (type.IsDefined(typeof(GenerateSerializerAttribute)))
        {
            // The field of an auto-property is named like <Id>k__BackingField. It splits into "",
            // "Id" and "k__BackingField", so [^2] is "Id".
            var fields = type.GetFields(Instance | Public | NonPublic)
                .Select(static field => $"{field.Name.Split('<', '>')[^2]}: {GetName(field.FieldType)}");
            formats[type.Name] = $"({string.Join(", ", fields)})";
        }
        else if (type.IsInterface && type.IsAssignableTo(typeof(IGrain)))
        {
            if (type.GetCustomAttribute<VersionAttribute>() is { } version)
                formats[type.Name + Version] = $"{version.Version}";
            foreach (var method in type.GetMethods())
            {
                // Parameter names are left out, so renaming a parameter changes no line.
                var parameters = method.GetParameters().Select(static parameter => GetName(parameter.ParameterType));
                formats[$"{type.Name}.{method.Name}"] =
                    $"({string.Join(", ", parameters)}) -> {GetName(method.ReturnType)}";
            }
        }
    }

    /// <summary>
    /// Returns the JSON format of a type. Objects and enums are listed separately, with their own format.
    /// </summary>
    string GetFormat(Type type)
    {
        if (Nullable.GetUnderlyingType(type) is { } valueType) return GetFormat(valueType) + "?";
        string name = GetName(type);
        var info = CloudJson.Options.GetTypeInfo(type);
        // Arrays and lists look the same in JSON, so int[] and List<int> both give [Int32].
        if (info.ElementType is { } element) return $"[{GetFormat(element)}]";
        // JSON contains the numbers of enum values, so their order matters.
        if (type.IsEnum) formats[name] = string.Join(' ', Enum.GetNames(type));
        else if (info.Kind == JsonTypeInfoKind.Object && formats.TryAdd(name, "")) formats[name] = DescribeFields(type);
        // For an object that is still being described further up, only the name is returned. The
        // empty entry made by TryAdd ends the recursion there, so a type may contain itself.
        return name;
    }

    string DescribeFields(Type type)
    {
        var fields = CloudJson.Options.GetTypeInfo(type).Properties.Where(static field => field.Get != null)
            .Select(field => $"{field.Name}: {GetFormat(field.PropertyType)}");
        // The doubled braces stand for literal ones, as in {id: String, count: Int32}.
        return $"{{{string.Join(", ", fields)}}}";
    }

    static Type? GetResponseType(Type request, Type interfaceType)
    {
        if (!request.IsClass || request.IsAbstract) return null;
        // Expects an open generic interface such as IRequest<>. For a class that implements
        // IRequest<bool>, the result is bool; for one without such an interface, null.
        var matchingInterface = Array.Find(request.GetInterfaces(),
            candidate => candidate.IsGenericType && candidate.GetGenericTypeDefinition() == interfaceType);
        return matchingInterface?.GetGenericArguments()[0];
    }

    static string GetName(Type type)
    {
        if (!type.IsGenericType) return type.Name;
        // Reflection calls a list List`1; this turns it into List<Int32>, and does the same for
        // nested arguments.
        return $"{type.Name.Split('`')[0]}<{string.Join(", ", type.GetGenericArguments().Select(GetName))}>";
    }

    /// <summary>
    /// Takes only words followed by a colon and a space, so {id: String} -&gt; Boolean gives just
    /// id.
    /// </summary>
    static IEnumerable<string> GetFields(string format) =>
        Regex.Matches(format, @"\w+(?=: )").Select(static field => field.Value);
}
