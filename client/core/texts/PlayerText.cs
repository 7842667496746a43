using Velmora.Screen.Text;

namespace Velmora.Client.Core;

/// <summary>Makes texts from players safe to show in a label.</summary>
public static class PlayerText
{
    /// <summary>Returns the text on a single line, with formatting tags disabled.</summary>
    /// <param name="maxLength">maximum length; longer texts end in an ellipsis</param>
    public static string ToSingleLine(string text, int maxLength = int.MaxValue)
    {
        if (text.Length > maxLength)
        {
            int length = char.IsHighSurrogate(text[maxLength - 2]) ? maxLength - 2 : maxLength - 1;
            text = text[..length] + "…";
        }
        if (text.AsSpan().IndexOfAnyInRange('\0', '\x1f') >= 0)
            text = string.Concat(text.Select(static letter => char.IsControl(letter) ? ' ' : letter));
        return RichText.Escape(text);
    }
}
