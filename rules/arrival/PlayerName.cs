using System.Text;
using System.Text.RegularExpressions;

namespace Velmora.Rules;

/// <summary>What a player can be called.</summary>
public static partial class PlayerName
{
    const int Widest = 18;

    /// <summary>As much of a name as there is room for. Characters are two wide, capitals one and a half, all others one.</summary>
    public static string Cut(string? name)
    {
        var kept = new StringBuilder();
        float width = 0;
        foreach (var rune in (name ?? "").EnumerateRunes())
        {
            if (width >= Widest) break;
            kept.Append(rune);
            width += rune.Value switch { >= 0x4E00 and <= 0x9FBB => 2, >= 'A' and <= 'Z' => 1.5f, _ => rune.Utf16SequenceLength };
        }
        return kept.ToString().Trim();
    }

    /// <summary>One letter that all can read is enough.</summary>
    public static bool IsReadable(string name) => Letter().IsMatch(name);

    [GeneratedRegex("[\u4E00-\u9FA5\u3400-\u4DffA-Za-z0-9]")] private static partial Regex Letter();
}
