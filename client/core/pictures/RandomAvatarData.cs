namespace Velmora.Client.Core;

/// <summary>Faces for whoever has none of his own: those of our cats.</summary>
public static class RandomAvatarData
{
    /// <summary>How the address of such a face begins.</summary>
    public const string Own = "avatar/";

    public static string GetRandomAvatar(Random? chance = null) => Own + (chance ?? Random.Shared).GetItems(GameData.Heroes, 1)[0].Folder;

    /// <summary>Each another one.</summary>
    public static string[] GetRandomAvatars(Random chance, int count)
    {
        var heroes = GameData.Heroes.ToArray();
        chance.Shuffle(heroes);
        return [.. heroes.Take(count).Select(static hero => Own + hero.Folder)];
    }

    public static bool IsKnown(string address) => Array.Exists(GameData.Heroes, hero => address == Own + hero.Folder);
}
