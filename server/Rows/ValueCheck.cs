using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// Rejects values that other players' clients couldn't read. JSON allows values that clients can't handle, such as
/// numbers with a hundred thousand digits, or half a surrogate pair. Clients also drop their connection if a response
/// has more than 64 levels, which includes those of the response itself.
/// </summary>
static class ValueCheck
{
    /// <summary>Maximum levels of a value. A list of texts has two.</summary>
    const int MaxLevels = 10;

    const int MaxNumberLength = 40;
    const double MinNumber = 1e-45, MaxNumber = 3.5e38;        // the range of a float

    public static void Check(Dictionary<string, JsonElement>? fields)
    {
        try
        {
            foreach (var (_, value) in fields ?? []) Check(value, level: 1);
        }
        catch (InvalidOperationException) { throw Invalid("a text contains half a surrogate pair"); }
    }

    static void Check(JsonElement value, int level)
    {
        if (level > MaxLevels) throw Invalid($"a value has more than {MaxLevels} levels");
        switch (value.ValueKind)
        {
            case JsonValueKind.Object:
                foreach (var field in value.EnumerateObject()) Check(field.Value, level + 1);
                break;
            case JsonValueKind.Array:
                foreach (var element in value.EnumerateArray()) Check(element, level + 1);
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
        if (!value.TryGetDouble(out double number) || Math.Abs(number) > MaxNumber) return false;
        if (number != 0 && Math.Abs(number) < MinNumber) return false;
        string text = value.GetRawText();
        if (text.Length > MaxNumberLength) return false;
        bool isRoundedToZero = number == 0 && text.AsSpan().IndexOfAnyInRange('1', '9') >= 0;
        return !isRoundedToZero;
    }

    static CloudException Invalid(string reason) => new(CloudError.BadRequest, reason);
}
