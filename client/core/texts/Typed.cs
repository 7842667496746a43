using Velmora.Screen.Text;

namespace Velmora.Client.Core;

/// <summary>What players have typed, made harmless for a label.</summary>
public static class Typed
{
    /// <summary>On one line, with tags that do nothing.</summary>
    /// <param name="most">what is longer ends in dots</param>
    public static string Line(string words, int most = int.MaxValue)
    {
        if (words.Length > most) words = words[..(char.IsHighSurrogate(words[most - 2]) ? most - 2 : most - 1)] + "…";
        return RichText.Plain(words.AsSpan().IndexOfAnyInRange('\0', '\x1f') < 0
            ? words : string.Concat(words.Select(static letter => char.IsControl(letter) ? ' ' : letter)));
    }
}
