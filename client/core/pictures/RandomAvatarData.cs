namespace Velmora.Client.Core;

/// <summary>Default avatars for players who have none: the heroes' faces.</summary>
public static class RandomAvatarData
{
    /// <summary>Prefix of the addresses of these avatars.</summary>
    public const string Own = "avatar/";

    public static string GetRandomAvatar(Random? chance = null) => Own + (chance ?? Random.Shared).GetItems(GameData.Heroes, 1)[0].Folder;

    /// <summary>Returns different avatars.</summary>
    public static string[] GetRandomAvatars(Random chance, int count)
    {
        var heroes = GameData.Heroes.ToArray();
        chance.Shuffle(heroes);
        return [.. heroes.Take(count).Select(static hero => Own + hero.Folder)];
    }

    public static bool IsKnown(string address) => Array.Exists(GameData.Heroes, hero => address == Own + hero.Folder);
}
