using System.Numerics;
using System.Reflection;
using System.Xml.Linq;
using Velmora.Server;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// A reference for people who edit data files. It prints the fields of a record or asset that they can set, with type
/// and description, from the XML comments in the code. For types that only exist in matches, and for commands, it
/// prints the order of their fields on the wire.
/// </summary>
static class FieldsCommand
{
    public static int Run(CommandLineOptions options)
    {
        string? name = options.NextArgument("RECORD", "record to describe, such as Ability; by default, a list of all");
        options.RejectUnknown();
        if (name == null)
        {
            string names = string.Join(", ", SettableTypes.Select(static type => type.Name).Order());
            Console.WriteLine("Records in data files: " + names);
            return 0;
        }
        var record = SettableTypes.Concat(WireTypes)
            .FirstOrDefault(type => type.Name.Equals(name, StringComparison.OrdinalIgnoreCase)) ?? FindMember(name);
        if (record == null)
            throw new UsageException($"there is no record {name}; without a name, this command lists all");
        if (Explain(record) is { Length: > 0 } description) Console.WriteLine(description + "\n");
        (string Name, Type Type, string Description)[] fields = [.. GetSettings(record)];
        if (fields.Length == 0)
        {
            Console.WriteLine("Not set in data files. Order on the wire: "
                + string.Join(' ', WireOrder.GetFieldNames(record))
                + "\n");
            fields = [.. record.GetFields().Where(static field => !field.IsLiteral)
                .Select(static field => (field.Name, field.FieldType, Explain(field)))];
        }
        int width = fields.Select(static field => field.Name.Length).DefaultIfEmpty().Max();
        foreach (var field in fields)
        {
            Console.WriteLine($"{field.Name.PadRight(width)}  {DescribeType(field.Type),-16}  {field.Description}");
            if (field.Type.IsEnum) Console.WriteLine($"{"",8}{string.Join(", ", Enum.GetNames(field.Type))}");
        }
        return 0;
    }

    /// <summary>Errors for all fields that data files can set and that have no description.</summary>
    public static IEnumerable<string> MissingDescriptions => SettableTypes.SelectMany(static type =>
        GetSettings(type).Where(static setting => setting.Description.Length == 0)
            .Select(setting => $"{type.Name}.{setting.Name} has no description; add a summary where it is declared"));

    /// <summary>Returns the type of a union member, found by its name in data files.</summary>
    static Type? FindMember(string name) =>
        SettableTypes.Where(static type => type.IsAssignableTo(typeof(IRecord))).Select(Shape.Of)
            .Where(static shape => shape.Kind == ShapeKind.Union)
            .SelectMany(static shape => shape.Members)
            .Where(member => member.Name.Equals(name, StringComparison.OrdinalIgnoreCase))
            .Select(static member => member.Shape.Type).FirstOrDefault();

    static IEnumerable<Type> WireTypes =>
        typeof(MatchRules).Assembly.GetTypes()
            .Where(static type => type.IsAssignableTo(typeof(INetworkMessage))
                || type.IsValueType && type.IsAssignableTo(typeof(IRecord)));

    /// <summary>
    /// The types of the components of prototypes and of the top-level objects in data files, and of all their fields.
    /// </summary>
    static IReadOnlyCollection<Type> SettableTypes => settableTypes ??= FindSettableTypes(
    [
        .. new MatchRules().Components.Select(static kind => kind.Type), typeof(PhysicsCollider2D),
        typeof(HeroInfo), typeof(LanePaths), typeof(MapSide), typeof(MapLook), typeof(CommodityInfo),
        typeof(InheritInfoAsset), typeof(Edition), typeof(QuickMatchConfig), typeof(TaskCatalogue),
        typeof(BattlePassRewardConfig), typeof(RankLevel), typeof(SignInRewards), typeof(Prices),
        typeof(PetConfigData), typeof(CollectionConfig), typeof(EmoticonPack), typeof(Client.Core.Tutorial), .. BotTypes
    ]);

    static IEnumerable<Type> BotTypes => typeof(MatchRules).Assembly.GetTypes()
        .Where(static type => !type.IsAbstract
            && (type.IsSubclassOf(typeof(BotAction)) || type.IsSubclassOf(typeof(BotDecision))));

    static HashSet<Type>? settableTypes;

    static HashSet<Type> FindSettableTypes(Type[] roots)
    {
        var types = new HashSet<Type>();
        var pendingTypes = new Stack<Type>(roots);
        while (pendingTypes.TryPop(out var type))
        {
            if (type.IsEnum || types.Contains(type) || type != typeof(PhysicsCollider2D) && !IsGameType(type)) continue;
            var fields = GetSettings(type).ToArray();
            if (fields.Length == 0) continue;
            types.Add(type);
            foreach (var field in fields) pendingTypes.Push(GetInnerType(field.Type, unwrapsRefs: false));
        }
        return types;
    }

    /// <summary>
    /// Returns whether a type belongs to the game. The engine's types, such as numbers and references, are written as
    /// plain values.
    /// </summary>
    static bool IsGameType(Type type) => type.Namespace?.StartsWith("Velmora") == true
        && type.Namespace != typeof(Frame).Namespace;

    /// <summary>Returns the element type of a list, or the asset type of a reference.</summary>
    /// <param name="unwrapsRefs">false to return references as they are, because data files only name the asset</param>
    static Type GetInnerType(Type type, bool unwrapsRefs = true)
    {
        if (type.IsArray) return GetInnerType(type.GetElementType()!, unwrapsRefs);
        bool hasInner = type.IsGenericType && (unwrapsRefs || type.GetGenericTypeDefinition() != typeof(AssetRef<>));
        return hasInner ? GetInnerType(type.GenericTypeArguments[^1], unwrapsRefs) : type;
    }

    /// <summary>Returns the fields that data files can set, in the order of their declaration.</summary>
    static IEnumerable<(string Name, Type Type, string Description)> GetSettings(Type record)
    {
        var fields = record.GetFields(BindingFlags.Public | BindingFlags.Instance);
        if (!record.IsAssignableTo(typeof(IRecord)))
        {
            var properties = record.GetProperties().Where(property => property.DeclaringType == record
                && property.SetMethod is { IsPublic: true, IsStatic: false });
            return
            [
                .. fields.Where(AssetFill.IsSetting)
                    .Select(static field => (field.Name, field.FieldType, Explain(field))),
                .. properties.Select(static property => (property.Name, property.PropertyType, Explain(property)))
            ];
        }
        var shape = Shape.Of(record);
        if (shape.Kind == ShapeKind.Union)
            return shape.Members.Select(static member => (member.Name.ToUpperInvariant(), member.Shape.Type,
                Explain(member.Shape.Type)));
        var settings = shape.Members.Where(static member => member.IsSetting).Select(static member => member.Name)
            .ToHashSet();
        return fields.Where(field => settings.Contains(field.Name))
            .Select(static field => (field.Name, field.FieldType, Explain(field)));
    }

    static string DescribeType(Type type)
    {
        if (type == typeof(Fp) || type == typeof(float)) return "number";
        if (type == typeof(int) || type == typeof(byte)) return "whole number";
        if (type == typeof(bool)) return "true or false";
        if (type == typeof(string) || type == typeof(QString64)) return "text";
        if (type == typeof(FpVec2) || type == typeof(Vector2)) return "[x, y]";
        if (type.IsEnum) return type.IsDefined(typeof(FlagsAttribute)) ? "some of" : "one of";
        var element = GetInnerType(type);
        string inner = element != type ? DescribeType(element) : type.Name;
        if (type.IsGenericType && type.GetGenericTypeDefinition() == typeof(AssetRef<>))
            return inner switch
            {
                nameof(EntityPrototype) => "prototype",
                nameof(AudioPlaybackData) => "sound",
                _ => inner
            };
        return type.IsArray || type.IsGenericType ? "list of " + inner : inner;
    }

    // ---- descriptions, from the XML files that the compiler creates for each assembly

    static readonly Dictionary<Assembly, Dictionary<string, string>> descriptions = [];

    static string Explain(FieldInfo field) =>
        Explain(field.DeclaringType!.Assembly, $"F:{field.DeclaringType.FullName!.Replace('+', '.')}.{field.Name}");

    /// <summary>Properties of positional records are described as parameters of the record.</summary>
    static string Explain(PropertyInfo property)
    {
        var type = property.DeclaringType!;
        string description = Explain(type.Assembly, $"P:{type.FullName}.{property.Name}");
        return description.Length > 0 ? description : Explain(type.Assembly, $"T:{type.FullName}:{property.Name}");
    }

    static string Explain(Type type) => Explain(type.Assembly, "T:" + type.FullName!.Replace('+', '.'));

    static string Explain(Assembly assembly, string name)
    {
        if (!descriptions.TryGetValue(assembly, out var members))
        {
            string file = Path.Combine(AppContext.BaseDirectory, assembly.GetName().Name + ".xml");
            if (!File.Exists(file))
                throw new FileNotFoundException($"{file} is missing: it contains the descriptions, "
                    + "and is created by the build");
            members = [];
            descriptions[assembly] = members;
            foreach (var member in XDocument.Load(file).Descendants("member"))
            {
                string memberId = member.Attribute("name")!.Value;
                members[memberId] = GetText(member.Element("summary"));
                foreach (var part in member.Elements("param"))
                    members[$"{memberId}:{part.Attribute("name")!.Value}"] = GetText(part);
            }
        }
        return members.GetValueOrDefault(name, "");
    }

    /// <summary>
    /// Returns the text of a comment in one line. References have no text, so they are replaced by the name that they
    /// refer to.
    /// </summary>
    static string GetText(XElement? comment)
    {
        var parts = comment?.DescendantNodes().Select(static node => node switch
        {
            XText text => text.Value,
            XElement { IsEmpty: true } reference => GetReferencedName(reference),
            _ => ""
        });
        return string.Join(' ', string.Concat(parts ?? []).Split((char[]?)null, StringSplitOptions.RemoveEmptyEntries));
    }

    /// <summary>
    /// Returns the last part of a reference: "MinAnimationTime" for "F:Velmora.Sim.AbilityData.MinAnimationTime".
    /// </summary>
    static string GetReferencedName(XElement reference)
    {
        string id = (reference.Attribute("cref") ?? reference.Attribute("name")
            ?? reference.Attribute("langword"))?.Value ?? "";
        return id.Split('(', '`')[0].Split('.', ':')[^1];
    }
}
