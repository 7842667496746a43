using System.Globalization;
using System.Text;

namespace Velmora.Server;

/// <summary>
/// What players may be called. Names are seen as they are written: no letter in them is invisible, turns others around or buries
/// them. Nobody is called by a word that is banned in the chat, or as somebody else.
/// </summary>
sealed class Names(string data)
{
    const int MostMarks = 2;
    const int Joiner = 0x200D;

    /// <summary>Letters that show nothing, though they count as some.</summary>
    static readonly int[] empty = [0x115F, 0x1160, 0x17B4, 0x17B5, 0x2800, 0x3164, 0xFFA0];

    readonly Lazy<string[]> banned = new(() => File.ReadAllText(Path.Combine(data, "texts", "banned.txt")).Split(',', StringSplitOptions.TrimEntries | StringSplitOptions.RemoveEmptyEntries));

    /// <returns>false: somebody else is called so, or nobody should be</returns>
    public async Task<bool> MayHave(Work work, string who, string name)
    {
        try { return name != "" && !await IsTaken(work, who, Check(name)); }
        catch (CloudException) { return false; }
    }

    public static async Task<bool> IsTaken(Work work, string who, string name) => await work.First<int>("""
        select count(*) from (
            select owner from record where class = 'UserForm' and data->>'userName' = @name
            union all select owner from record where class = '_User' and lower(data->>'nickname') = lower(@name) and data->>'nickname' = @name) called
        where owner <> @who
        """, new { name, who }) > 0;

    public string Check(string name)
    {
        Limits.Check(name, Limits.Nickname, "a name");
        if (PlayerName.Cut(name) != name) throw new CloudException(Refused.BadRequest, "this name is too long");
        if (banned.Value.Any(name.Contains)) throw new CloudException(Refused.BadRequest, "nobody is called so");
        Rune[] all = [.. name.EnumerateRunes()];
        int marks = 0;
        for (int i = 0; i < all.Length; i++)
        {
            var kind = Rune.GetUnicodeCategory(all[i]);
            bool isMark = kind is UnicodeCategory.NonSpacingMark or UnicodeCategory.EnclosingMark;
            marks = isMark ? marks + 1 : 0;
            bool isSeen = all[i].Value == Joiner ? i > 0 && i + 1 < all.Length && Rune.GetUnicodeCategory(all[i + 1]) == UnicodeCategory.OtherSymbol         // a black cat is a cat joined to black
                : isMark ? i > 0 && marks <= MostMarks
                : kind is UnicodeCategory.SpaceSeparator ? all[i].Value == ' '
                : kind is not (UnicodeCategory.Format or UnicodeCategory.PrivateUse or UnicodeCategory.OtherNotAssigned or UnicodeCategory.Surrogate)
                    && !empty.Contains(all[i].Value);
            if (!isSeen) throw new CloudException(Refused.BadRequest, "a name has only letters that are seen");
        }
        return name;
    }
}
