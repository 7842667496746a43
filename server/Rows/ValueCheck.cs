using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// Rejects values that other players' clients couldn't read. JSON allows more than they can handle, such as
/// numbers with a hundred thousand digits, or half a surrogate pair.
/// </summary>
static class ValueCheck
{
    const int LongestNumber = 40;
    const double Smallest = 1e-45, Largest = 3.5e38;        // the range of a float

    public static void Check(Dictionary<string, JsonElement>? fields)
    {
        try
        {
            foreach (var (_, value) in fields ?? []) Check(value);
        }
        catch (InvalidOperationException) { throw Invalid("a text contains half a surrogate pair"); }
    }

    static void Check(JsonElement value)
    {
        switch (value.ValueKind)
        {
            case JsonValueKind.Object:
                foreach (var field in value.EnumerateObject()) Check(field.Value);
                break;
            case JsonValueKind.Array:
                foreach (var one in value.EnumerateArray()) Check(one);
                break;
            case JsonValueKind.String:
                value.GetString();                  // throws if the text contains half a surrogate pair
                break;
            case JsonValueKind.Number:
                if (!IsReadableNumber(value)) throw Invalid("a number is too large, too small or too long");
                break;
        }
    }

    static bool IsReadableNumber(JsonElement value)
    {
        if (!value.TryGetDouble(out double number) || Math.Abs(number) > Largest) return false;
        if (number != 0 && Math.Abs(number) < Smallest) return false;
        string text = value.GetRawText();
        if (text.Length > LongestNumber) return false;
        bool isRoundedToZero = number == 0 && text.AsSpan().IndexOfAnyInRange('1', '9') >= 0;
        return !isRoundedToZero;
    }

    static CloudException Invalid(string reason) => new(CloudError.BadRequest, reason);
}
