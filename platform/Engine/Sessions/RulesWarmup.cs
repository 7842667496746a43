using System.Reflection;
using System.Runtime.CompilerServices;

namespace Velmora.Engine;

/// <summary>
/// Compiles all rules while players wait for their match. Otherwise each rule would be compiled at its first use, which
/// delays a rendered frame in the middle of a fight. Call it on a background thread.
/// </summary>
public static class RulesWarmup
{
    const int Ticks = 3000;
    const int MemberReferences = 0x0A000000, GenericMethods = 0x2B000000;     // metadata tables of an assembly
    const BindingFlags Declared = BindingFlags.DeclaredOnly | BindingFlags.Public | BindingFlags.NonPublic
        | BindingFlags.Static | BindingFlags.Instance;

    static int isStarted;

    /// <summary>
    /// Compiles the rules and runs some ticks, once per process. The setup should be similar to that of the coming
    /// match.
    /// </summary>
    public static void Run(MatchSetup setup)
    {
        if (Interlocked.Exchange(ref isStarted, 1) != 0) return;
        foreach (var assembly in (Assembly[])[typeof(Frame).Assembly, setup.Rules.GetType().Assembly])
        {
            foreach (var type in assembly.GetTypes())
                if (!type.ContainsGenericParameters && !type.IsSubclassOf(typeof(Delegate))) Prepare(type);
            CompileGenerics(assembly);
        }
        using var frame = setup.FirstFrame();
        foreach (var kind in frame.Kinds)
        {
            Compile(kind.GetType());
            CompileFor(typeof(Frame), kind.Type);
        }
        var emptyInput = new TickInput();
        for (int i = 0; i < Ticks; i++) frame.Step(emptyInput, verified: i % 2 == 0);
    }

    static void Prepare(Type type)
    {
        Compile(type);
        RuntimeHelpers.RunClassConstructor(type.TypeHandle);
        if (!type.IsValueType || !typeof(IRecord).IsAssignableFrom(type)) return;
        var shape = Shape.Of(type);
        shape.Prepare();
        foreach (var member in shape.Members) CompileLists(member.Shape.Type);
        if (!typeof(IFrameEvent).IsAssignableFrom(type)) return;
        CompileFor(typeof(EventBuffer), type);
        CompileFor(typeof(Shape), type);
    }

    /// <summary>Compiles the methods of a type without running them.</summary>
    public static void Compile(Type type)
    {
        foreach (var method in (MethodBase[])[.. type.GetMethods(Declared), .. type.GetConstructors(Declared)])
            if (!method.IsAbstract && !method.ContainsGenericParameters) Compile(method);
    }

    internal static void Compile(MethodBase method)
    {
        // PrepareMethod compiles a virtual method only if the method has an address.
        if (method.IsVirtual) method.MethodHandle.GetFunctionPointer();
        Type[] types = [.. method.DeclaringType?.GetGenericArguments() ?? [],
            .. method.IsGenericMethod ? method.GetGenericArguments() : []];
        if (types.Length == 0) RuntimeHelpers.PrepareMethod(method.MethodHandle);
        else RuntimeHelpers.PrepareMethod(method.MethodHandle, [.. types.Select(t => t.TypeHandle)]);
    }

    /// <summary>Compiles the generic methods of a type for one type argument.</summary>
    static void CompileFor(Type type, Type argument)
    {
        foreach (var method in type.GetMethods(Declared))
            if (method.IsGenericMethodDefinition && method.GetGenericArguments().Length == 1)
                try { Compile(method.MakeGenericMethod(argument)); }
                catch (ArgumentException) { }       // the argument doesn't meet the constraints
    }

    /// <summary>Compiles the types with which the rules access a record's lists.</summary>
    static void CompileLists(Type type)
    {
        if (!type.IsGenericType) return;
        var arguments = type.GetGenericArguments();
        var definition = type.GetGenericTypeDefinition();
        if (definition == typeof(MapOf<,>)) Compile(typeof(MapView<,>).MakeGenericType(arguments));
        else if (definition != typeof(ListOf<>)) return;
        Compile(type);
        var elementType = arguments is [var singleType] ? singleType : typeof(Pair<,>).MakeGenericType(arguments);
        Compile(typeof(ListView<>).MakeGenericType(elementType));
        Compile(typeof(ListView<>.Enumerator).MakeGenericType(elementType));
    }

    /// <summary>
    /// Compiles the generic methods that an assembly uses. Its metadata contain them with their type arguments.
    /// </summary>
    public static void CompileGenerics(Assembly assembly)
    {
        PrepareGenerics(assembly.ManifestModule, MemberReferences);
        PrepareGenerics(assembly.ManifestModule, GenericMethods);
    }

    static void PrepareGenerics(Module module, int table)
    {
        for (int row = 1; ; row++)
            try
            {
                var member = module.ResolveMember(table + row);
                if (member is not MethodBase { IsAbstract: false, ContainsGenericParameters: false } method) continue;
                if (method.IsGenericMethod || method.DeclaringType is { IsGenericType: true }) Compile(method);
            }
            catch (ArgumentOutOfRangeException) { return; }
            catch (ArgumentException) { }       // depends on the type arguments of its caller
            catch (BadImageFormatException) { }
    }
}
