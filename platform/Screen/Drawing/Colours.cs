/*
 * Parses hex colour texts into premultiplied colours, and multiplies such colours channel by
 * channel.
 */
using System.Globalization;

namespace Velmora.Screen.Drawing;

public static class Colours
{
    /// <summary>Parses #RRGGBB or #RRGGBBAA. The result has premultiplied alpha, as drawing needs it.</summary>
    public static Color Parse(string text)
    {
        if (text.Length is not (7 or 9) || text[0] != '#'
            || !uint.TryParse(text.AsSpan(1), NumberStyles.HexNumber, CultureInfo.InvariantCulture, out uint v))
            throw new FormatException($"\"{text}\" isn't a colour: write #RRGGBB or #RRGGBBAA");
        // Appends full opacity, so that both forms unpack alike: FF8000 becomes FF8000FF.
        if (text.Length == 7) v = v << 8 | 255;
        int red = (int)(v >> 24), green = (int)((v >> 16) & 255), blue = (int)((v >> 8) & 255), alpha = (int)(v & 255);
        return Color.FromNonPremultiplied(red, green, blue, alpha);
    }

    /// <summary>
    /// Alpha is multiplied too, so the product stays premultiplied. White changes nothing;
    /// fractions are dropped: 128 times 128 gives 64.
    /// </summary>
    public static Color Times(this Color a, Color b) =>
        new((byte)(a.R * b.R / 255), (byte)(a.G * b.G / 255), (byte)(a.B * b.B / 255), (byte)(a.A * b.A / 255));
}
