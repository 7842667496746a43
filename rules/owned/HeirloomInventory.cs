namespace Velmora.Rules;

/// <summary>A player's heirlooms, the sets made of them, and the progress with the chests that contain them.</summary>
public sealed class HeirloomInventory : IRow
{
    public static string Class => "InheritForm";

    public string userName = "";

    /// <summary>The player's heirlooms.</summary>
    public List<InheritInfo> infos = [];

    /// <summary>The player's heirloom sets.</summary>
    public List<InheritPage> inheritPageInfos = [];

    /// <summary>
    /// The number of keys, the current stage of chests, and the number of small chests opened in that stage.
    /// </summary>
    public int keyCount, chestIndex, openChestCount;
}

/// <summary>An heirloom that the player owns: its level, and the parts collected for the next level.</summary>
public sealed class InheritInfo
{
    public int id, level, debris;
}

/// <summary>A set of up to nine heirlooms.</summary>
public sealed class InheritPage
{
    /// <summary>The name of the set. If it is empty, players see the set's number.</summary>
    [MaxSize(100)] public string name = "";

    /// <summary>The ID of the heirloom in each slot; 0 for an empty slot.</summary>
    [MaxSize(Heirlooms.SlotCount, Each = 1_000_000)] public List<int> ids = [];

    public static InheritPage Empty => new() { ids = [.. new int[Heirlooms.SlotCount]] };
}
