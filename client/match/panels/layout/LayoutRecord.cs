using System.Globalization;
using System.Text;

namespace Velmora.Client.Match;

/// <summary>
/// Positions, sizes and opacities of the controls, stored as one text. Each control has "(x, y, z)/" for its position
/// and "(x, y, z)/" for its size. The opacities follow. Positions are relative to the middle of the window, with y
/// pointing up.
/// </summary>
public sealed class LayoutRecord(int controls, int groups)
{
    public readonly (Vector2 Place, float Size)[] Controls = new (Vector2, float)[controls];
    public readonly float[] Opacities = new float[groups];

    /// <summary>Returns null if the text isn't a layout.</summary>
    public static LayoutRecord? Read(string text, int controls, int groups)
    {
        var pieces = text.Split('/');
        var record = new LayoutRecord(controls, groups);
        for (int i = 0; i < controls; i++)
        {
            if (pieces.Length < i * 2 + 2) return null;
            if (!TryParseVector(pieces[i * 2], out var place)) return null;
            if (!TryParseVector(pieces[i * 2 + 1], out var size) || size.X <= 0) return null;
            record.Controls[i] = (place, size.X);
        }
        for (int i = 0; i < groups; i++)
        {
            string piece = pieces.ElementAtOrDefault(controls * 2 + i) ?? "";
            record.Opacities[i] = TryParseNumber(piece, out float opacity) ? Math.Clamp(opacity, 0, 1) : 1;
        }
        return record;
    }

    static bool TryParseVector(string text, out Vector2 vector)
    {
        vector = default;
        if (text.Replace("(", "").Replace(")", "").Split(',') is not [var x, var y, _]) return false;
        return TryParseNumber(x, out vector.X) && TryParseNumber(y, out vector.Y);
    }

    static bool TryParseNumber(string text, out float number) =>
        float.TryParse(text, NumberStyles.Float, CultureInfo.InvariantCulture, out number) && float.IsFinite(number);

    public override string ToString()
    {
        var text = new StringBuilder();
        foreach (var (place, size) in Controls)
            text.Append(CultureInfo.InvariantCulture,
                $"({place.X:f2}, {place.Y:f2}, 0.00)/({size:f2}, {size:f2}, {size:f2})/");
        foreach (float opacity in Opacities) text.Append(CultureInfo.InvariantCulture, $"{opacity}/");
        return text.ToString();
    }
}
