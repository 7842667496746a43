/*
 * Collects the types that each type refers to in its declaration, its signatures and the IL of its
 * methods, and returns those that nobody else refers to. Each reference is first unwrapped into
 * its parts and then replaced by its outermost type, so nested types count as part of the type
 * around them. The IL is walked byte by byte to find metadata tokens, which the module of the
 * method resolves to members.
 */
using System.Reflection;
using System.Reflection.Emit;

namespace Velmora.Client.Tests;

/// <summary>
/// Finds types that no other type uses. It reads the compiled assemblies, because they refer to types unambiguously.
/// </summary>
static class UnusedTypeFinder
{
    /// <summary>
    /// The key is unsigned because two-byte codes are negative as a short: ceq becomes 0xFE01, the
    /// value that ReadTokens puts together.
    /// </summary>
    static readonly Dictionary<ushort, OpCode> opCodes =
        typeof(OpCodes).GetFields().Select(static field => (OpCode)field.GetValue(null)!)
            .ToDictionary(static code => (ushort)code.Value);

    /// <summary>Selects all members that a type itself declares, without those that it inherits.</summary>
    public const BindingFlags DeclaredMembers = BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.Static
        | BindingFlags.Instance | BindingFlags.DeclaredOnly;

    public static IEnumerable<Type> FindUnusedTypes(IEnumerable<Assembly> assemblies)
    {
        Type[] types = [.. assemblies.SelectMany(static assembly => assembly.GetTypes())];
        var usedTypes = new HashSet<Type>();
        // A use from within the same outermost type doesn't count, so a class that only its own
        // nested types mention is still reported. Two separate types that mention only each other
        // both count as used.
        foreach (var type in types)
            foreach (var reference in GetReferencedTypes(type).SelectMany(UnwrapType).Select(GetOutermostType))
                if (reference != GetOutermostType(type)) usedTypes.Add(reference);
        return types.Where(type => !type.IsNested && !type.Name.Contains('<') && !usedTypes.Contains(type));
    }

    /// <summary>
    /// Generic types are reduced to their definitions, because Assembly.GetTypes returns
    /// definitions: List&lt;int&gt; and List&lt;string&gt; must both match List&lt;T&gt;.
    /// </summary>
    static Type GetOutermostType(Type type)
    {
        if (type.DeclaringType is { } outer) return GetOutermostType(outer);
        return type.IsGenericType ? type.GetGenericTypeDefinition() : type;
    }

    /// <summary>
    /// Takes arrays, references and pointers down to their element type, and generic types apart.
    /// Dictionary&lt;string, Foo[]&gt; gives string, Foo and the dictionary type itself.
    /// </summary>
    static IEnumerable<Type> UnwrapType(Type type)
    {
        if (type.HasElementType) return UnwrapType(type.GetElementType()!);
        return type.IsGenericType ? type.GetGenericArguments().SelectMany(UnwrapType).Append(type) : [type];
    }

    /// <summary>
    /// Attributes are read as data, so none of them is constructed. Property types need no step of
    /// their own, as the accessors are among the methods.
    /// </summary>
    static IEnumerable<Type> GetReferencedTypes(Type type) =>
    [
        .. type.BaseType is { } baseType ? [baseType] : Array.Empty<Type>(),
        .. type.GetInterfaces(),
        .. type.GetCustomAttributesData().Select(static attribute => attribute.AttributeType),
        .. type.GetMembers(DeclaredMembers).SelectMany(static member => member.GetCustomAttributesData())
            .Select(static attribute => attribute.AttributeType),
        .. type.GetFields(DeclaredMembers).Select(static field => field.FieldType),
        .. type.GetMethods(DeclaredMembers).SelectMany(GetReferencedTypes),
        .. type.GetConstructors(DeclaredMembers).SelectMany(GetReferencedTypes)
    ];

    static IEnumerable<Type> GetReferencedTypes(MethodBase method)
    {
        if (method is MethodInfo { ReturnType: var result }) yield return result;
        foreach (var argument in method.GetParameters()) yield return argument.ParameterType;
        // Abstract methods have no body, so only their signature counts.
        if (method.GetMethodBody() is not { } body) yield break;
        foreach (var local in body.LocalVariables) yield return local.LocalType;
        // Tokens in generic code can refer to type parameters, which resolve only with the
        // arguments of the type and method around them. Both stay null where nothing is generic.
        Type[]? typeArguments = method.DeclaringType!.IsGenericType ? method.DeclaringType.GetGenericArguments() : null;
        Type[]? methodArguments = method.IsGenericMethod ? method.GetGenericArguments() : null;
        foreach (int token in ReadTokens(body.GetILAsByteArray()!))
        {
            var member = method.Module.ResolveMember(token, typeArguments, methodArguments);
            // A call or field access counts as a use of the type that declares the member.
            if (member is Type type) yield return type;
            else if (member?.DeclaringType is { } owner) yield return owner;
            // In Create<Foo>() the declaring type says nothing about Foo, so the type arguments
            // are returned too.
            if (member is MethodInfo { IsGenericMethod: true } genericMethod)
                foreach (var argument in genericMethod.GetGenericArguments()) yield return argument;
        }
    }

    /// <summary>Returns the metadata tokens in the code of a method.</summary>
    static IEnumerable<int> ReadTokens(byte[] code)
    {
        for (int position = 0; position < code.Length;)
        {
            ushort value = code[position++];
            // 0xFE announces a two-byte code, whose second byte follows: FE 01 is read as 0xFE01.
            if (value == 0xFE) value = (ushort)(0xFE00 | code[position++]);
            var operand = opCodes[value].OperandType;
            // Only these operands are tokens of members. Those of strings and signatures are four
            // bytes long too, but ResolveMember can't resolve them.
            if (operand is OperandType.InlineMethod or OperandType.InlineField or OperandType.InlineType
                or OperandType.InlineTok)
                yield return BitConverter.ToInt32(code, position);
            // The step must match the operand size exactly, or operand bytes would be read as the
            // next code. A switch holds a count and then four bytes for each target, so three
            // targets take 4 + 12 = 16 bytes.
            position += operand switch
            {
                OperandType.InlineNone => 0,
                OperandType.ShortInlineBrTarget or OperandType.ShortInlineI or OperandType.ShortInlineVar => 1,
                OperandType.InlineVar => 2,
                OperandType.InlineI8 or OperandType.InlineR => 8,
                OperandType.InlineSwitch => 4 + 4 * BitConverter.ToInt32(code, position),
                _ => 4
            };
        }
    }
}
