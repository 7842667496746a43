using System.Numerics;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Finds the order in which the fields of a record are sent.</summary>
static class WireOrder
{
    public static IEnumerable<string> GetFieldNames(Type record) =>
        record.IsAssignableTo(typeof(INetworkMessage)) ? GetWrittenOrder(record)
            : Shape.Of(record).Members.Select(Shape.WireName);

    /// <summary>
    /// Returns the fields of a class that encodes itself. To find the position of a field, its value is changed, and
    /// the first bit of the encoding that differs is the position.
    /// </summary>
    static IEnumerable<string> GetWrittenOrder(Type type)
    {
        INetworkMessage New() => (INetworkMessage)Activator.CreateInstance(type)!;
        byte[] defaultBytes = BitStream.Write(New());
        return type.GetFields().Where(static field => !field.IsLiteral).OrderBy(field =>
        {
            var changedRecord = New();
            field.SetValue(changedRecord, GetOtherValue(field.GetValue(changedRecord), field.FieldType));
            byte[] bytes = BitStream.Write(changedRecord);
            int equalBytes = bytes.AsSpan().CommonPrefixLength(defaultBytes);
            return equalBytes * 8 + BitOperations.TrailingZeroCount(bytes[equalBytes] ^ defaultBytes[equalBytes]);
        }).Select(field => field.Name);
    }

    /// <summary>Returns another value, whose encoding differs in its very first bit.</summary>
    static object? GetOtherValue(object? value, Type type) => value switch
    {
        null => "",
        string => null,
        bool flag => !flag,
        int number => number ^ 1,
        long number => number ^ 1,
        Fp number => Fp.FromRaw(number.Raw ^ 1),
        FpVec2 place => new FpVec2(Fp.FromRaw(place.X.Raw ^ 1), place.Y),
        Enum choice => Enum.ToObject(type, Convert.ToInt32(choice) ^ 1),
        Array list => Array.CreateInstance(type.GetElementType()!, list.Length + 1),
        _ => Activator.CreateInstance(type, 1L),        // an asset instead of none
    };
}
