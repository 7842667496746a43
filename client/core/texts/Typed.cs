using Velmora.Screen.Text;

namespace Velmora.Client.Core;

/// <summary>Makes texts from players safe to show in a label.</summary>
public static class Typed
{
    /// <summary>Returns the text on a single line, with formatting tags disabled.</summary>
    /// <param name="most">maximum length; longer texts end in an ellipsis</param>
    public static string Line(string words, int most = int.MaxValue)
    {
        if (words.Length > most) words = words[..(char.IsHighSurrogate(words[most - 2]) ? most - 2 : most - 1)] + "…";
        return RichText.Plain(words.AsSpan().IndexOfAnyInRange('\0', '\x1f') < 0
            ? words : string.Concat(words.Select(static letter => char.IsControl(letter) ? ' ' : letter)));
    }
}
