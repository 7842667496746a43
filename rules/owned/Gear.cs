namespace Velmora.Rules;

/// <summary>A player's heirlooms, the sets that he has made of them, and the chests in which they are found.</summary>
public sealed class Gear : IRow
{
    public static string Class => "InheritForm";

    public string userName = "";
    public List<InheritInfo> infos = [];
    public List<InheritPage> inheritPageInfos = [];

    /// <summary>Keys that he has, which stage of chests he is at, and how many small ones he has opened there.</summary>
    public int keyCount, chestIndex, openChestCount;
}

/// <summary>A piece that he has: its level, and the parts that he has of it for the next one.</summary>
public sealed class InheritInfo
{
    public int id, level, debris;
}

/// <summary>A set of nine pieces; 0 is an empty place.</summary>
public sealed class InheritPage
{
    /// <summary>Empty: it is called by its number.</summary>
    [Most(100)] public string name = "";
    [Most(Heirlooms.Places, Each = 1_000_000)] public List<int> ids = [];

    public static InheritPage Empty => new() { ids = [.. new int[Heirlooms.Places]] };
}
