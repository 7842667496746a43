using Velmora.Screen.Text;

namespace Velmora.Client.Core;

/// <summary>Makes texts from players safe to show in a label.</summary>
public static class PlayerText
{
    /// <summary>Returns the text on a single line, with formatting tags disabled.</summary>
    /// <param name="max">maximum length; longer texts end in an ellipsis</param>
    public static string ToSingleLine(string words, int max = int.MaxValue)
    {
        if (words.Length > max)
        {
            int length = char.IsHighSurrogate(words[max - 2]) ? max - 2 : max - 1;
            words = words[..length] + "…";
        }
        if (words.AsSpan().IndexOfAnyInRange('\0', '\x1f') >= 0)
            words = string.Concat(words.Select(static letter => char.IsControl(letter) ? ' ' : letter));
        return RichText.Escape(words);
    }
}
