using System.Globalization;
using System.Text.RegularExpressions;

namespace Velmora.Server;

/// <summary>
/// Which rooms a player would enter: "C5 BETWEEN 2 AND 4 AND C3 = '1.3.0' ; C9 = 1". The parts between semicolons are tried one
/// after the other. It is read here and never reaches a database.
/// </summary>
sealed partial class RoomFilter
{
    const int Longest = 2000;

    /// <summary>A whole number within bounds, or just this text.</summary>
    readonly record struct Condition(string Key, long Least, long Most, string? Text)
    {
        public bool Holds(Properties room) => room[Key] switch
        {
            string text => text == Text,
            int number => Text == null && number >= Least && number <= Most,
            long number => Text == null && number >= Least && number <= Most,
            _ => false
        };
    }

    readonly List<Condition[]> alternatives = [];

    [GeneratedRegex(@"\G\s*(?:(?<word>[\p{L}_][\w-]*)|(?<number>-?\d{1,18})(?!\w)|'(?<text>[^']*)'|(?<sign>[=<;]))\s*")]
    private static partial Regex Token { get; }

    readonly string filter;
    Match next;

    public RoomFilter(string filter)
    {
        this.filter = filter;
        if (filter.Length > Longest) throw Wrong("it is too long");
        next = Token.Match(filter);
        if (!next.Success && filter.Trim().Length > 0) throw Wrong("it can't be read");
        while (next.Success)
        {
            if (Is("sign", ";")) continue;
            var all = new List<Condition>();
            do all.Add(ReadCondition());
            while (Is("word", "AND"));
            if (next.Success && !Is("sign", ";")) throw Wrong($"\"{next.Value.Trim()}\" doesn't belong there");
            alternatives.Add([.. all]);
        }
    }

    /// <summary>The first room that fits the first alternative that any fits.</summary>
    public T? Find<T>(IEnumerable<T> rooms, Func<T, Properties> listed) where T : class
    {
        foreach (var alternative in alternatives)
            foreach (var room in rooms)
                if (Array.TrueForAll(alternative, c => c.Holds(listed(room)))) return room;
        return null;
    }

    public bool Holds(Properties room) => alternatives.Exists(all => Array.TrueForAll(all, c => c.Holds(room)));

    Condition ReadCondition()
    {
        string key = Read("word");
        if (Is("sign", "="))
        {
            if (next.Groups["text"].Success) return new(key, 0, 0, Read("text"));
            long number = ReadNumber();
            return new(key, number, number, null);
        }
        if (Is("sign", "<")) return new(key, long.MinValue, ReadNumber() - 1, null);
        if (!Is("word", "BETWEEN")) throw Wrong($"{key} needs =, < or BETWEEN");
        long least = ReadNumber();
        return Is("word", "AND") ? new(key, least, ReadNumber(), null) : throw Wrong("BETWEEN needs AND");
    }

    long ReadNumber() => long.Parse(Read("number"), CultureInfo.InvariantCulture);

    string Read(string kind)
    {
        if (!next.Groups[kind].Success) throw Wrong($"a {kind} is missing");
        string value = next.Groups[kind].Value;
        Advance();
        return value;
    }

    bool Is(string kind, string value)
    {
        if (!next.Groups[kind].Success || next.Groups[kind].Value != value) return false;
        Advance();
        return true;
    }

    void Advance()
    {
        int end = next.Index + next.Length;
        next = next.NextMatch();
        if (!next.Success && end < filter.Length) throw Wrong($"\"{filter[end..]}\" can't be read");
    }

    CloudException Wrong(string why) => new((int)JoinFailure.InvalidOperation, $"this is no filter for rooms, {why}: {(filter.Length > Longest ? "" : filter)}");
}
