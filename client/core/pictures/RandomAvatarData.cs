namespace Velmora.Client.Core;

/// <summary>Default avatars for players who have none: the heroes' faces.</summary>
public static class RandomAvatarData
{
    /// <summary>Prefix of the addresses of these avatars.</summary>
    public const string AddressPrefix = "avatar/";

    public static string GetRandomAvatar(Random? random = null) =>
        AddressPrefix + (random ?? Random.Shared).GetItems(GameData.Heroes, 1)[0].Folder;

    /// <summary>Returns different avatars.</summary>
    public static string[] GetRandomAvatars(Random random, int count)
    {
        var heroes = GameData.Heroes.ToArray();
        random.Shuffle(heroes);
        return [.. heroes.Take(count).Select(static hero => AddressPrefix + hero.Folder)];
    }

    public static bool IsKnown(string address) =>
        Array.Exists(GameData.Heroes, hero => address == AddressPrefix + hero.Folder);
}
