using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// What players write comes back to others, who must be able to read it. JSON allows more than they can: numbers with a
/// hundred thousand digits, halves of characters.
/// </summary>
static class Readable
{
    const int LongestNumber = 40;
    const double Smallest = 1e-45, Largest = 3.5e38;        // what a float holds

    public static void Check(Dictionary<string, JsonElement>? fields)
    {
        try
        {
            foreach (var (_, value) in fields ?? []) Check(value);
        }
        catch (InvalidOperationException) { throw Wrong("half a character stands in a text"); }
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
                value.GetString();                  // says so when half a character stands in it
                break;
            case JsonValueKind.Number:
                bool isKnown = value.TryGetDouble(out double number) && Math.Abs(number) <= Largest && (number == 0 || Math.Abs(number) >= Smallest);
                if (!isKnown || value.GetRawText() is var text
                    && (text.Length > LongestNumber || (number == 0 && text.AsSpan().IndexOfAnyInRange('1', '9') >= 0)))
                    throw Wrong("this number is too large or too long");
                break;
        }
    }

    static CloudException Wrong(string why) => new(Refused.BadRequest, why);
}
