using System.Numerics;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Finds the order in which the fields of a record are sent.</summary>
static class WireOrder
{
    public static IEnumerable<string> Of(Type record) =>
        record.IsAssignableTo(typeof(IWire)) ? Written(record) : Shape.Of(record).Members.Select(Shape.WireName);

    /// <summary>
    /// Returns the fields of a class that encodes itself. Each is changed alone, and the first bit that differs is its
    /// position.
    /// </summary>
    static IEnumerable<string> Written(Type type)
    {
        IWire New() => (IWire)Activator.CreateInstance(type)!;
        byte[] plain = BitStream.Write(New());
        return type.GetFields().Where(static field => !field.IsLiteral).OrderBy(field =>
        {
            var changed = New();
            field.SetValue(changed, Other(field.GetValue(changed), field.FieldType));
            byte[] bytes = BitStream.Write(changed);
            int same = bytes.AsSpan().CommonPrefixLength(plain);
            return same * 8 + BitOperations.TrailingZeroCount(bytes[same] ^ plain[same]);
        }).Select(field => field.Name);
    }

    /// <summary>Returns another value, whose encoding differs in its very first bit.</summary>
    static object? Other(object? value, Type type) => value switch
    {
        null => "",
        string => null,
        bool yes => !yes,
        int number => number ^ 1,
        long number => number ^ 1,
        Fp number => Fp.FromRaw(number.Raw ^ 1),
        FpVec2 place => new FpVec2(Fp.FromRaw(place.X.Raw ^ 1), place.Y),
        Enum choice => Enum.ToObject(type, Convert.ToInt32(choice) ^ 1),
        Array list => Array.CreateInstance(type.GetElementType()!, list.Length + 1),
        _ => Activator.CreateInstance(type, 1L),        // an asset instead of none
    };
}
