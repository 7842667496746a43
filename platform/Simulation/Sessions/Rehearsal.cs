using System.Reflection;
using System.Runtime.CompilerServices;

namespace Velmora.Simulation;

/// <summary>
/// Gets all rules ready to run, on another thread while players wait for their match. Otherwise each is compiled when it is
/// first used, and that holds up a picture in the middle of a fight.
/// </summary>
public static class Rehearsal
{
    const int Ticks = 3000;
    const int MemberReferences = 0x0A000000, GenericMethods = 0x2B000000;     // tables of an assembly

    static int begun;

    /// <summary>Once for each program; a match like the coming one is best.</summary>
    public static void Run(MatchSetup setup)
    {
        if (Interlocked.Exchange(ref begun, 1) != 0) return;
        foreach (var assembly in (Assembly[])[typeof(Frame).Assembly, setup.Rules.GetType().Assembly])
        {
            foreach (var type in assembly.GetTypes())
                if (!type.ContainsGenericParameters && !type.IsSubclassOf(typeof(Delegate))) Prepare(type);
            PrepareGenerics(assembly.ManifestModule, MemberReferences);
            PrepareGenerics(assembly.ManifestModule, GenericMethods);
        }
        using var frame = setup.FirstFrame();
        var nobody = new TickInput();
        for (int i = 0; i < Ticks; i++) frame.Step(nobody, verified: i % 2 == 0);
    }

    static void Prepare(Type type)
    {
        Compile(type);
        RuntimeHelpers.RunClassConstructor(type.TypeHandle);
        if (type.IsValueType && typeof(IRecord).IsAssignableFrom(type)) Shape.Of(type).Prepare();
    }

    /// <summary>The methods of a type, without running any of them.</summary>
    public static void Compile(Type type)
    {
        const BindingFlags own = BindingFlags.DeclaredOnly | BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.Static | BindingFlags.Instance;
        foreach (var method in (MethodBase[])[.. type.GetMethods(own), .. type.GetConstructors(own)])
            if (!method.IsAbstract && !method.ContainsGenericParameters) RuntimeHelpers.PrepareMethod(method.MethodHandle);
    }

    /// <summary>Generic code exists only as it is used: the assembly lists that.</summary>
    static void PrepareGenerics(Module module, int table)
    {
        for (int row = 1; ; row++)
            try
            {
                if (module.ResolveMember(table + row) is not MethodBase { IsAbstract: false, ContainsGenericParameters: false } method) continue;
                Type[] types = [.. method.DeclaringType?.GetGenericArguments() ?? [], .. method.IsGenericMethod ? method.GetGenericArguments() : []];
                if (types.Length > 0) RuntimeHelpers.PrepareMethod(method.MethodHandle, [.. types.Select(t => t.TypeHandle)]);
            }
            catch (ArgumentOutOfRangeException) { return; }
            catch (ArgumentException) { }       // it depends on whoever calls it
            catch (BadImageFormatException) { }
    }
}
