using System.Reflection;
using System.Reflection.Emit;

namespace Velmora.Client.Tests;

/// <summary>
/// Finds types that no other type uses. It reads the compiled assemblies, in which each name means one type.
/// </summary>
static class UnusedTypeFinder
{
    static readonly Dictionary<ushort, OpCode> codes =
        typeof(OpCodes).GetFields().Select(static field => (OpCode)field.GetValue(null)!)
            .ToDictionary(static code => (ushort)code.Value);

    /// <summary>Selects all members that a type itself declares, without those that it inherits.</summary>
    public const BindingFlags OwnMembers = BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.Static
        | BindingFlags.Instance | BindingFlags.DeclaredOnly;

    public static IEnumerable<Type> FindUnusedTypes(IEnumerable<Assembly> assemblies)
    {
        Type[] all = [.. assemblies.SelectMany(static assembly => assembly.GetTypes())];
        var used = new HashSet<Type>();
        foreach (var type in all)
            foreach (var other in GetReferencedTypes(type).SelectMany(UnwrapType).Select(Outermost))
                if (other != Outermost(type)) used.Add(other);
        return all.Where(type => !type.IsNested && !type.Name.Contains('<') && !used.Contains(type));
    }

    static Type Outermost(Type type)
    {
        if (type.DeclaringType is { } outer) return Outermost(outer);
        return type.IsGenericType ? type.GetGenericTypeDefinition() : type;
    }

    static IEnumerable<Type> UnwrapType(Type type)
    {
        if (type.HasElementType) return UnwrapType(type.GetElementType()!);
        return type.IsGenericType ? type.GetGenericArguments().SelectMany(UnwrapType).Append(type) : [type];
    }

    static IEnumerable<Type> GetReferencedTypes(Type type) =>
    [
        .. type.BaseType is { } from ? [from] : Array.Empty<Type>(),
        .. type.GetInterfaces(),
        .. type.GetCustomAttributesData().Select(static note => note.AttributeType),
        .. type.GetMembers(OwnMembers).SelectMany(static member => member.GetCustomAttributesData())
            .Select(static note => note.AttributeType),
        .. type.GetFields(OwnMembers).Select(static field => field.FieldType),
        .. type.GetMethods(OwnMembers).SelectMany(GetReferencedTypes),
        .. type.GetConstructors(OwnMembers).SelectMany(GetReferencedTypes)
    ];

    static IEnumerable<Type> GetReferencedTypes(MethodBase method)
    {
        if (method is MethodInfo { ReturnType: var result }) yield return result;
        foreach (var part in method.GetParameters()) yield return part.ParameterType;
        if (method.GetMethodBody() is not { } body) yield break;
        foreach (var local in body.LocalVariables) yield return local.LocalType;
        Type[]? ofType = method.DeclaringType!.IsGenericType ? method.DeclaringType.GetGenericArguments() : null;
        Type[]? ofMethod = method.IsGenericMethod ? method.GetGenericArguments() : null;
        foreach (int token in Tokens(body.GetILAsByteArray()!))
        {
            var member = method.Module.ResolveMember(token, ofType, ofMethod);
            if (member is Type type) yield return type;
            else if (member?.DeclaringType is { } owner) yield return owner;
            if (member is MethodInfo { IsGenericMethod: true } made)
                foreach (var part in made.GetGenericArguments()) yield return part;
        }
    }

    /// <summary>Returns the metadata tokens in the code of a method.</summary>
    static IEnumerable<int> Tokens(byte[] code)
    {
        for (int at = 0; at < code.Length;)
        {
            ushort value = code[at++];
            if (value == 0xFE) value = (ushort)(0xFE00 | code[at++]);
            var operand = codes[value].OperandType;
            if (operand is OperandType.InlineMethod or OperandType.InlineField or OperandType.InlineType
                or OperandType.InlineTok)
                yield return BitConverter.ToInt32(code, at);
            at += operand switch
            {
                OperandType.InlineNone => 0,
                OperandType.ShortInlineBrTarget or OperandType.ShortInlineI or OperandType.ShortInlineVar => 1,
                OperandType.InlineVar => 2,
                OperandType.InlineI8 or OperandType.InlineR => 8,
                OperandType.InlineSwitch => 4 + 4 * BitConverter.ToInt32(code, at),
                _ => 4
            };
        }
    }
}
