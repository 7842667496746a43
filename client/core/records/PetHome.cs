using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>The pet home, always written as a whole from <see cref="UserManager.petInfo"/>.</summary>
public partial class TapDataStorage
{
    /// <summary>Characters of a row that are left for stories: months of them.</summary>
    const int RoomForStories = 40_000;

    static Fields PetHome => new()
    {
        ["userName"] = Player.UserName, ["version"] = Player.petInfo.version, ["diamond"] = Player.petInfo.diamond, ["goldfish"] = Player.petInfo.goldfish,
        ["silverfish"] = Player.petInfo.silverfish, ["homeLevel"] = Player.petInfo.homeLevel, ["homeGrowthValue"] = Player.petInfo.homeGrowthValue,
        ["cats"] = Player.petInfo.petCatInfos, ["collections"] = Player.petInfo.collections, ["meowFriendCircles"] = Newest(Player.petInfo.meowFriendCircles)
    };

    /// <summary>No story is ever thrown away, and a row that is too long would be refused with the whole home. So the device keeps the oldest ones alone.</summary>
    static List<PetMeowFriendCircleInfo> Newest(List<PetMeowFriendCircleInfo> stories)
    {
        int first = stories.Count, room = RoomForStories;
        while (first > 0 && (room -= JsonSerializer.Serialize(stories[first - 1], CloudJson.Options).Length) >= 0) first--;
        return stories[first..];
    }

    public Task InitPetData() => Init(petData, new(PetHome) { ["userId"] = Player.ObjectId });
    public Task<Row?> GetPetData() => Get(petData);
    public Task UpdatePetData() => Set(petData, PetHome, new() { ["userId"] = Player.ObjectId });

    /// <summary>The pet homes of these players, for what their cats have been up to.</summary>
    public Task<List<Row>?> GetMeowFriendCircles(IEnumerable<string> userIds) => If(() => Find(new Search("PetForm").OneOf("userId", userIds)));
}
