namespace Velmora.Client.Core;

/// <summary>Faces for whoever has none of his own: those of our cats.</summary>
public static class RandomAvatarData
{
    public static string GetRandomAvatar() => "avatar/" + Random.Shared.GetItems(GameData.Heroes, 1)[0].Folder;
}
