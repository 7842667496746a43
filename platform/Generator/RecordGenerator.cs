/*
 * Turns attributed type declarations into C# source text at compile time. Initialize sets up one
 * pipeline per attribute; in each, Write picks a writer by the attribute's kind, and the writer
 * appends to a StringBuilder whose text becomes one source file. Records, components and events
 * share WriteRecord; it and WriteUnion describe their members through ShapeOf and end up with the
 * same hashing code from WriteCommon. Nothing is remembered between types, as all input comes from
 * the symbol and its attribute. Rules that a type's author has broken are written as #error lines
 * into the generated text, so the build stops there with an explanation.
 */
using System.Text;
using Microsoft.CodeAnalysis;
using Microsoft.CodeAnalysis.CSharp.Syntax;

namespace Velmora.Generator;

/// <summary>
/// Generates code for the types that have the engine's attributes. Records get a table of their fields, on which
/// saving, hashing and other operations are based. Unions get their shared memory and accessors. Events get methods
/// that raise them. Structs with a method for each value of an enum get a method that calls the right one. Classes that
/// are sent over the network get a method that writes and reads them.
/// </summary>
[Generator]
public sealed class RecordGenerator : IIncrementalGenerator
{
    /// <summary>
    /// Ends with a dot because attribute names are appended to it directly. ShapeOf therefore adds
    /// a dot to a namespace before comparing.
    /// </summary>
    const string Prefix = "Velmora.Engine.";

    public void Initialize(IncrementalGeneratorInitializationContext context)
    {
        // The name and text are plain strings, which compare by value, so an edit that leaves the
        // generated text unchanged causes no new output. The syntax test lets classes, structs and
        // records through but not enums or delegates.
        foreach (string kind in new[] { "Record", "Component", "Union", "Event", "Dispatch", "Wire" })
            context.RegisterSourceOutput(
                context.SyntaxProvider.ForAttributeWithMetadataName(
                    Prefix + kind + "Attribute",
                    (node, _) => node is TypeDeclarationSyntax,
                    (syntaxContext, _) => (Name: FileName(syntaxContext), Text: Write(syntaxContext, kind))),
                (output, source) => output.AddSource(source.Name, source.Text));
    }

    /// <summary>
    /// Names passed to AddSource must be unique within a generator. This one lacks the namespace
    /// and the kind, so attributed types need different simple names, and a type can have only one
    /// of the six attributes.
    /// </summary>
    static string FileName(GeneratorAttributeSyntaxContext syntaxContext) =>
        syntaxContext.TargetSymbol.Name + ".Record.g.cs";

    static string Write(GeneratorAttributeSyntaxContext syntaxContext, string kind)
    {
        var type = (INamedTypeSymbol)syntaxContext.TargetSymbol;
        // Generated files don't take over the project's nullable setting, so it is switched on
        // here.
        var code = new StringBuilder("#nullable enable\nusing System.Diagnostics.CodeAnalysis;\n"
            + "using System.Runtime.InteropServices;\nusing Velmora.Engine;\n"
            + "using Shapes = Velmora.Engine.Shape;\n\n");   // a record may have a field called Shape
        // The generated part must be in the same namespace as the handwritten one to merge with
        // it. Containing types aren't written, so attributed types must be top-level and in a
        // named namespace.
        code.Append("namespace ").Append(type.ContainingNamespace.ToDisplayString()).Append(";\n\n");
        if (kind == "Union") WriteUnion(code, type);
        else if (kind == "Wire") WriteWire(code, type);
        else if (kind == "Dispatch")
            WriteDispatch(code, type, (INamedTypeSymbol)syntaxContext.Attributes[0].ConstructorArguments[0].Value!);
        else WriteRecord(code, type, syntaxContext.Attributes[0], kind);
        return code.ToString();
    }

    static void WriteRecord(StringBuilder code, INamedTypeSymbol type, AttributeData attribute, string kind)
    {
        var eventAttribute = kind == "Event" ? attribute : null;
        // Follows the order of declaration. For events it is also the order of the raising
        // method's parameters, so moving a field changes what positional arguments mean.
        var fields = type.GetMembers().OfType<IFieldSymbol>().Where(f => !f.IsStatic && !f.IsConst).ToArray();
        code.Append("unsafe partial struct ").Append(type.Name)
            .Append(eventAttribute != null ? " : IRecord, IFrameEvent" : " : IRecord").Append("\n{\n");
        // A component passes its attribute's first argument on to its shape: 30 gives
        // "Shapes.Record<T>(Members(), 30)". Other kinds pass only the members.
        string order = kind == "Component" ? ", " + attribute.ConstructorArguments[0].Value : "";
        code.Append("    static readonly Shape shape = Shapes.Record<").Append(type.Name).Append(">(Members()")
            .Append(order).Append(");\n\n");
        WriteCommon(code, type);
        // The generated method measures each field's offset on a local value with pointers, so the
        // generator needn't know the layout that the runtime chooses.
        code.Append("    static ShapeMember[] Members()\n    {\n        ").Append(type.Name)
            .Append(" r = default;\n        byte* at = (byte*)&r;\n        return\n        [\n");
        // An int field Health becomes new("Health", (int)((byte*)&r.@Health - at),
        // Shapes.Of<int>()). Fields that aren't settings get false as an additional argument.
        foreach (var field in fields)
            code.Append("            new(\"").Append(field.Name).Append("\", (int)((byte*)&r.")
                .Append(Escape(field.Name)).Append(" - at), ").Append(ShapeOf(field.Type))
                .Append(IsSetting(field) ? "),\n" : ", false),\n");
        code.Append("        ];\n    }\n");
        // Events are exempt, since their fields are filled by the code that raises them. The
        // directive needs a line of its own, so the text before it must end with a line break.
        if (eventAttribute == null)
            foreach (var field in fields.Where(static field => IsSetting(field) && !IsExplained(field)))
                code.Append("#error ").Append(type.Name).Append('.').Append(field.Name)
                    .Append(" needs a summary for people who set it in data. ")
                    .Append("If only the match writes it, mark it [State].\n");
        if (eventAttribute != null)
        {
            // Returns C# literals in lower case, which bool.ToString wouldn't give. A mark that
            // the attribute doesn't set counts as false.
            string Is(string mark) => eventAttribute.NamedArguments.Any(a => a.Key == mark && a.Value.Value is true)
                ? "true" : "false";
            code.Append("\n    static int IFrameEvent.Id => ").Append(eventAttribute.ConstructorArguments[0].Value)
                .Append(";\n");
            code.Append("    static bool IFrameEvent.IsVerifiedOnly => ").Append(Is("VerifiedOnly")).Append(";\n");
            code.Append("    static bool IFrameEvent.IsNeverSkipped => ").Append(Is("NeverSkipped")).Append(";\n");
        }
        code.Append("}\n");
        if (eventAttribute == null) return;

        // EventHit is raised by a method called Hit; a name without this prefix is kept whole.
        string name = type.Name.StartsWith("Event") ? type.Name.Substring(5) : type.Name;
        code.Append("\nstatic partial class EventRaising\n{\n    public static void ").Append(name)
            .Append("(this in Events events");
        foreach (var field in fields) code.Append(", ").Append(GetFullName(field.Type)).Append(' ')
            .Append(GetParameterName(field.Name));
        code.Append(") =>\n        events.Frame.Raise(new ").Append(type.Name).Append(" { ");
        code.Append(string.Join(", ", fields.Select(f => Escape(f.Name) + " = " + GetParameterName(f.Name))))
            .Append(" });\n}\n");
    }

    /// <summary>
    /// Decides both whether the member table gets the additional false and whether a summary is
    /// demanded. [State] on the struct covers all its fields.
    /// </summary>
    static bool IsSetting(IFieldSymbol field) =>
        !IsMarked(field, "State") && !IsMarked(field, "Unread") && !IsMarked(field.ContainingType, "State");

    static bool IsMarked(ISymbol symbol, string mark) =>
        symbol.GetAttributes().Any(a => a.AttributeClass?.ToDisplayString() == Prefix + mark + "Attribute");

    /// <summary>
    /// The symbol's syntax is only the variable's name and initializer, so this climbs to the whole
    /// declaration, where the comment is attached. Searching the raw text also works when the
    /// compiler doesn't parse documentation comments. In "int a, b;" one summary counts for both.
    /// </summary>
    static bool IsExplained(IFieldSymbol field)
    {
        var declaration = field.DeclaringSyntaxReferences[0].GetSyntax().FirstAncestorOrSelf<FieldDeclarationSyntax>();
        return declaration?.GetLeadingTrivia().ToFullString().Contains("<summary>") == true;
    }

    static void WriteUnion(StringBuilder code, INamedTypeSymbol type)
    {
        var members = type.GetMembers().OfType<IPropertySymbol>().Where(p => p.ReturnsByRef && p.IsPartialDefinition)
            .ToArray();
        // All members overlap at offset 8, behind the tag, which leaves them aligned to 8 bytes.
        // The same 8 is written into the shape below; change both together.
        code.Append("[StructLayout(LayoutKind.Explicit)]\nunsafe partial struct ").Append(type.Name)
            .Append(" : IRecord\n{\n");
        code.Append("    [FieldOffset(0)] int tag;\n");
        foreach (var member in members)
            code.Append("    [FieldOffset(8)] ").Append(GetFullName(member.Type)).Append(" _").Append(member.Name)
                .Append(";\n");
        code.Append("\n    /// <summary>The number of the active member, 0 = none.</summary>\n")
            .Append("    public readonly int Field => tag;\n\n");
        // Numbers start at 1 because a default union has tag 0, which means no member. Members
        // Dash and Heal give DASH = 1 and HEAL = 2; inserting one before them renumbers both.
        for (int i = 0; i < members.Length; i++)
            code.Append("    public const int ").Append(members[i].Name.ToUpperInvariant()).Append(" = ").Append(i + 1)
                .Append(";\n");
        foreach (var member in members)
        {
            string name = member.Name.ToUpperInvariant();
            code.Append("\n    public partial ref ").Append(GetFullName(member.Type)).Append(' ').Append(member.Name)
                .Append("\n    {\n        get\n        {\n");
            // Accessing a member activates it, even if the caller only reads: the previous
            // member's value is lost. The new member is cleared first, as its memory still
            // contains the old one's bytes. Check Field before reading.
            code.Append("            if (tag != ").Append(name).Append(")\n            {\n                _")
                .Append(member.Name).Append(" = default;\n                tag = ").Append(name)
                .Append(";\n            }\n");
            code.Append("            return ref _").Append(member.Name).Append(";\n        }\n    }\n");
        }
        foreach (var member in GetUnhandledMembers(type, members))
            code.Append("#error ").Append(type.Name).Append(" has no rule for ").Append(member.Name)
                .Append(": none of its methods mentions ").Append(member.Name.ToUpperInvariant()).Append('\n');
        code.Append("\n    static readonly Shape shape = Shapes.Union<").Append(type.Name).Append(">(\n    [\n");
        foreach (var member in members)
            code.Append("        new(\"").Append(member.Name).Append("\", 8, ").Append(ShapeOf(member.Type))
                .Append("),\n");
        code.Append("    ]);\n\n");
        WriteCommon(code, type);
        code.Append("}\n");
    }

    /// <summary>
    /// Returns the members of a union that none of its methods mentions: the rules for them are missing. If the methods
    /// mention no member at all, the union only holds values and needs no rules. Nothing is returned then.
    /// </summary>
    static IEnumerable<IPropertySymbol> GetUnhandledMembers(INamedTypeSymbol type, IPropertySymbol[] members)
    {
        // Compares names as text, because constants such as DASH are generated here and can't be
        // resolved yet. All parts of the type are searched.
        var identifiers = type.DeclaringSyntaxReferences
            .SelectMany(part => part.GetSyntax().DescendantNodes()).OfType<IdentifierNameSyntax>();
        var mentioned = new HashSet<string>(identifiers.Select(name => name.Identifier.Text));
        var unmentionedMembers = members.Where(member => !mentioned.Contains(member.Name.ToUpperInvariant())).ToArray();
        // With three members of which two are mentioned, the third is returned. With none
        // mentioned, 3 < 3 is false and the result is empty.
        return unmentionedMembers.Length < members.Length ? unmentionedMembers : [];
    }

    static void WriteDispatch(StringBuilder code, INamedTypeSymbol type, INamedTypeSymbol enumType)
    {
        code.Append(type.IsReadOnly ? "readonly " : "").Append(type.IsRefLikeType ? "ref " : "")
            .Append("partial struct ").Append(type.Name);
        code.Append("\n{\n    void Run(").Append(GetFullName(enumType))
            .Append(" name)\n    {\n        switch (name)\n        {\n");
        // Each value calls the parameterless method of the same name, so a new enum value doesn't
        // compile until its method exists. Two names for one number would be duplicate cases. A
        // number without a name runs nothing.
        foreach (var name in enumType.GetMembers().OfType<IFieldSymbol>().Where(f => f.IsConst))
            code.Append("            case ").Append(GetFullName(enumType)).Append('.').Append(name.Name).Append(": ")
                .Append(name.Name).Append("(); break;\n");
        code.Append("        }\n    }\n}\n");
    }

    static void WriteWire(StringBuilder code, INamedTypeSymbol type)
    {
        code.Append("partial ").Append(type.IsRecord ? "record " : "class ").Append(type.Name)
            .Append(" : INetworkMessage\n{\n    public void Serialize(BitStream stream)\n    {\n");
        // The order of the fields is their order on the wire, so both ends must declare them
        // alike. They are passed by ref because the same method also reads into them, which rules
        // out readonly fields.
        var fields = type.GetMembers().OfType<IFieldSymbol>()
            .Where(static field => !field.IsStatic && field.DeclaredAccessibility == Accessibility.Public);
        foreach (var field in fields)
            code.Append("        stream.").Append(SerializerOf(field))
                .Append("(ref ").Append(field.Name).Append(");\n");
        code.Append("    }\n}\n");
    }

    /// <summary>
    /// Types other than enums rely on the overloads of Serialize. [Byte] is looked at only on enum
    /// fields.
    /// </summary>
    static string SerializerOf(IFieldSymbol field)
    {
        if (field.Type.TypeKind != TypeKind.Enum) return "Serialize";
        return IsMarked(field, "Byte") ? "SerializeByte" : "SerializeEnum";
    }

    /// <summary>
    /// Expects the caller to write a static field called shape. The struct may be inside a heap
    /// object, so it is pinned while its bytes are hashed.
    /// </summary>
    static void WriteCommon(StringBuilder code, INamedTypeSymbol type) => code
        .Append("    static Shape IRecord.Shape => shape;\n\n")
        .Append("    public override readonly int GetHashCode()\n    {\n        fixed (")
        .Append(type.Name).Append("* at = &this) return shape.Hash((byte*)at);\n    }\n\n");

    /// <summary>
    /// Calls itself for type arguments, so nested collections work: ListOf&lt;int&gt; gives
    /// Shapes.List&lt;int&gt;(Shapes.Of&lt;int&gt;()).
    /// </summary>
    static string ShapeOf(ITypeSymbol type)
    {
        string fullName = GetFullName(type);
        if (type is INamedTypeSymbol { TypeKind: TypeKind.Enum } enumType)
        {
            // Enums based on long are treated as sets of flags, all others as single values.
            bool isLong = enumType.EnumUnderlyingType!.SpecialType == SpecialType.System_Int64;
            return "Shapes." + (isLong ? "Flags" : "Enum") + "<" + fullName + ">()";
        }
        // The namespace is compared too, so that a type called ListOf elsewhere isn't taken for
        // the engine's.
        if (type is INamedTypeSymbol { IsGenericType: true } genericType
            && genericType.ContainingNamespace.ToDisplayString() + "." == Prefix)
        {
            var typeArguments = genericType.TypeArguments;
            if (genericType.Name == "ListOf")
                return "Shapes.List<" + GetFullName(typeArguments[0]) + ">(" + ShapeOf(typeArguments[0]) + ")";
            if (genericType.Name == "MapOf")
                return "Shapes.Map<" + GetFullName(typeArguments[0]) + ", " + GetFullName(typeArguments[1]) + ">("
                    + ShapeOf(typeArguments[0]) + ", "
                    + ShapeOf(typeArguments[1]) + ")";
            if (genericType.Name == "AssetRef") return "Shapes.Asset<" + GetFullName(typeArguments[0]) + ">()";
            // The digits in the name become the length: Array8<int> passes 8 and the shape of int.
            // Engine types whose names start with Array must therefore continue with their length.
            if (genericType.Name.StartsWith("Array"))
                return "Shapes.Array<" + fullName + ">(" + genericType.Name.Substring(5) + ", "
                    + ShapeOf(typeArguments[0]) + ")";
        }
        return "Shapes.Of<" + fullName + ">()";
    }

    /// <summary>Returns a type's name with its namespace.</summary>
    static string GetFullName(ITypeSymbol type) => type.ToDisplayString(SymbolDisplayFormat.FullyQualifiedFormat);

    /// <summary>Returns a name that may be a keyword, such as "event", as an identifier.</summary>
    static string Escape(string name) => "@" + name;

    /// <summary>Returns the name of the parameter for a field.</summary>
    static string GetParameterName(string name) => Escape(char.ToLowerInvariant(name[0]) + name.Substring(1));
}
