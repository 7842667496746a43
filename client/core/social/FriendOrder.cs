namespace Velmora.Client.Core;

/// <summary>The order of friends in lists: online before offline, available before busy.</summary>
static class FriendOrder
{
    public static int Compare(FriendRecord? a, FriendRecord? b)
    {
        if (a == null || b == null || a == b || a.RichPresence == null || b.RichPresence == null) return 0;
        if (!a.Online) return b.Online ? 1 : 0;
        if (!b.Online) return -1;
        string? first = a.RichPresence.GetValueOrDefault("status"), second = b.RichPresence.GetValueOrDefault("status");
        if (first != null && second != null) return string.CompareOrdinal(first, second);
        if (first != null) return 1;
        return second != null ? -1 : 0;
    }

    /// <summary>
    /// Sorts by merging. The built-in sort needs a consistent comparison, but <see cref="Compare"/> treats some friends
    /// as equal to all others.
    /// </summary>
    public static T[] Sort<T>(T[] items, Comparison<T> compare)
    {
        if (items.Length < 2) return items;
        int middle = items.Length / 2;
        var left = Sort(items[..middle], compare);
        var right = Sort(items[middle..], compare);
        var sortedItems = new T[items.Length];
        for (int a = 0, b = 0; a + b < sortedItems.Length;)
        {
            bool isLeftNext = a < left.Length && (b == right.Length || compare(left[a], right[b]) <= 0);
            sortedItems[a + b] = isLeftNext ? left[a] : right[b];
            if (isLeftNext) a++;
            else b++;
        }
        return sortedItems;
    }
}
