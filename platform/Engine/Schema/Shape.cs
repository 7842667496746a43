using System.Runtime.CompilerServices;

namespace Velmora.Engine;

/// <summary>How a value is stored. Raw values are saved byte by byte.</summary>
public enum ShapeKind { Byte, Short, Bool, Int, Long, Raw, Record, Union, List, Map, Array, Text }

/// <summary>A field of a record, or a member of a union.</summary>
/// <param name="Offset">offset in bytes</param>
/// <param name="IsSetting">whether data files may set the field</param>
public readonly record struct ShapeMember(string Name, int Offset, Shape Shape, bool IsSetting = true);

/// <summary>
/// Describes how a type is stored in memory and in saved frames: its fields, their sizes and their order. Saving,
/// loading, hashing, freeing, filling from data, printing and comparing use this description.
/// </summary>
public sealed unsafe partial class Shape
{
    const int UnionValueOffset = 8;         // behind the tag; must match the generator

    /// <summary>The type's name, as it is used for the wire order.</summary>
    public string Name { get; private init; } = "";
    public ShapeKind Kind { get; private init; }
    public Type Type { get; private init; } = typeof(void);

    /// <summary>Bytes in memory.</summary>
    public int Size { get; private init; }

    /// <summary>Declared size in bytes, on which the wire order is based. The size in memory may differ.</summary>
    public int Width { get; private init; }

    int Alignment { get; init; } = 4;

    /// <summary>A record's fields in wire order; a union's members in the order of their tags.</summary>
    public ShapeMember[] Members { get; private init; } = [];

    /// <summary>The type of a list's or array's elements. For a dictionary, the pair of key and value.</summary>
    public Shape? Element { get; private init; }

    /// <summary>Number of elements in a fixed array.</summary>
    public int Length { get; private init; }

    /// <summary>Whether the type contains handles of lists.</summary>
    public bool HasHandles { get; private init; }

    /// <summary>Initial value of the hash. It makes the hashes of components without fields differ.</summary>
    int Seed { get; init; } = 17;

    static class Cache<T>
    {
        public static readonly Shape Value = Create();

        static Shape Create()
        {
            if (typeof(IRecord).IsAssignableFrom(typeof(T)))
            {
                const System.Reflection.BindingFlags bindingFlags =
                    System.Reflection.BindingFlags.NonPublic | System.Reflection.BindingFlags.Static;
                var record = typeof(Shape).GetMethod(nameof(OfRecord), bindingFlags)!.MakeGenericMethod(typeof(T));
                return (Shape)record.Invoke(null, null)!;
            }
            string name = typeof(T).Name;
            return name switch
            {
                nameof(Byte) => CreatePlain<T>(ShapeKind.Byte, "Byte", 1),
                nameof(UInt16) => CreatePlain<T>(ShapeKind.Short, "UInt16", 2),
                nameof(Boolean) => CreatePlain<T>(ShapeKind.Bool, "QBoolean", 4),
                nameof(Int32) => CreatePlain<T>(ShapeKind.Int, "Int32", 4),
                nameof(PlayerRef) => CreatePlain<T>(ShapeKind.Int, "PlayerRef", 4),
                nameof(Int64) => CreatePlain<T>(ShapeKind.Long, "Int64", 8),
                nameof(UInt64) => CreatePlain<T>(ShapeKind.Long, "UInt64", 8),
                nameof(Fp) => CreatePlain<T>(ShapeKind.Long, "F", 8),
                nameof(EntityRef) => CreatePlain<T>(ShapeKind.Long, "EntityRef", 8),
                nameof(FpVec2) => CreatePlain<T>(ShapeKind.Raw, "F", 16),
                nameof(FpVec3) => CreatePlain<T>(ShapeKind.Raw, "F", 24),
                nameof(QString64) => CreatePlain<T>(ShapeKind.Text, "QString64", 64),
                _ when Unsafe.SizeOf<T>() % 8 == 0 => CreatePlain<T>(ShapeKind.Raw, name, Unsafe.SizeOf<T>()),
                _ => throw new NotSupportedException($"a record can't hold a {name}"),
            };
        }
    }

    static Shape OfRecord<T>() where T : IRecord => T.Shape;

    static readonly System.Collections.Concurrent.ConcurrentDictionary<Type, Shape> byType = new();

    public static Shape Of<T>() where T : unmanaged => Cache<T>.Value;

    public static Shape Of(Type type) => byType.GetOrAdd(type, t =>
        (Shape)typeof(Cache<>).MakeGenericType(t).GetField("Value")!.GetValue(null)!);

    static Shape CreatePlain<T>(ShapeKind kind, string name, int width) => new()
    {
        Name = name, Kind = kind, Type = typeof(T), Size = Unsafe.SizeOf<T>(), Width = width,
        Alignment = width >= 8 ? 8 : width,
    };

    public static Shape Enum<T>() where T : unmanaged => CreatePlain<T>(ShapeKind.Int, typeof(T).Name, 4);
    public static Shape Flags<T>() where T : unmanaged => CreatePlain<T>(ShapeKind.Long, typeof(T).Name, 8);
    public static Shape Asset<T>() => CreatePlain<AssetRef<T>>(ShapeKind.Long, "AssetRef" + typeof(T).Name, 8);

    // Lists and dictionaries have the same name, because the wire order doesn't distinguish them.
    public static Shape List<T>(Shape element) where T : unmanaged => new()
    {
        Name = "QPtr", Kind = ShapeKind.List, Type = typeof(ListOf<T>), Size = 4, Width = 4, Element = element,
        HasHandles = true,
    };

    public static Shape Map<TKey, TValue>(Shape key, Shape value)
        where TKey : unmanaged, IEquatable<TKey> where TValue : unmanaged
    {
        Pair<TKey, TValue> pair = default;
        int valueOffset = (int)((byte*)&pair.Value - (byte*)&pair);
        return new()
        {
            Name = "QPtr", Kind = ShapeKind.Map, Type = typeof(MapOf<TKey, TValue>), Size = 4, Width = 4,
            HasHandles = true,
            Element = new()
            {
                Name = "Pair", Kind = ShapeKind.Record, Type = typeof(Pair<TKey, TValue>),
                Size = sizeof(Pair<TKey, TValue>), Width = key.Width + value.Width,
                Members = [new("Key", 0, key), new("Value", valueOffset, value)], HasHandles = value.HasHandles,
            },
        };
    }

    public static Shape Array<T>(int length, Shape element) where T : unmanaged => new()
    {
        Name = element.Name, Kind = ShapeKind.Array, Type = typeof(T), Size = sizeof(T), Width = element.Width,
        Alignment = element.Alignment, Element = element, Length = length, HasHandles = element.HasHandles,
    };

    /// <summary>
    /// Describes a record and sorts its fields into wire order: by width, then by the type's name, then by the field's,
    /// upper case first.
    /// </summary>
    /// <param name="order">a component's place in the game's list; 0 for other records</param>
    public static Shape Record<T>(ShapeMember[] members, int order = 0) where T : unmanaged
    {
        System.Array.Sort(members, CompareWireOrder);
        int width = 0, alignment = 4;
        foreach (var member in members)
        {
            int memberAlignment = Math.Max(member.Shape.Alignment, 1);
            width = (width + memberAlignment - 1) / memberAlignment * memberAlignment
                + member.Shape.Width * Math.Max(member.Shape.Length, 1);
            alignment = Math.Max(alignment, memberAlignment);
        }
        return new()
        {
            Name = typeof(T).Name, Kind = ShapeKind.Record, Type = typeof(T), Size = sizeof(T), Members = members,
            Width = Math.Max((width + alignment - 1) / alignment * alignment, 4), Alignment = alignment,
            HasHandles = members.Any(m => m.Shape.HasHandles), Seed = order == 0 ? 17 : PrimeFrom(1013, order),
        };
    }

    static int CompareWireOrder(ShapeMember a, ShapeMember b)
    {
        if (a.Shape.Width != b.Shape.Width) return a.Shape.Width.CompareTo(b.Shape.Width);
        int byType = string.CompareOrdinal(a.Shape.Name, b.Shape.Name);
        return byType != 0 ? byType : string.CompareOrdinal(WireName(a), WireName(b));
    }

    /// <summary>Returns the n-th prime number, if the given prime number is the first.</summary>
    static int PrimeFrom(int first, int n)
    {
        for (; n > 1; n--)
            // Enough for numbers below 43 * 43. The last of 64 components gets 1471.
            do first++;
            while (Enumerable.Range(2, 40).Any(divisor => first % divisor == 0));
        return first;
    }

    public static Shape Union<T>(ShapeMember[] members) where T : unmanaged => new()
    {
        Name = typeof(T).Name, Kind = ShapeKind.Union, Type = typeof(T), Size = sizeof(T), Members = members,
        Width = UnionValueOffset + members.Max(m => m.Shape.Width), Alignment = 8,
        HasHandles = members.Any(m => m.Shape.HasHandles),
    };

    /// <summary>Returns the name by which a field is sorted into the wire order.</summary>
    public static string WireName(ShapeMember member) =>
        member.Shape.Kind is ShapeKind.List or ShapeKind.Map ? member.Name + "Ptr" : member.Name;
}
