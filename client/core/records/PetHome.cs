namespace Velmora.Client.Core;

/// <summary>The pet home, always written as a whole from <see cref="UserManager.petInfo"/>.</summary>
public partial class TapDataStorage
{
    static Fields PetHome => new()
    {
        ["userName"] = Player.UserName, ["version"] = Player.petInfo.version, ["diamond"] = Player.petInfo.diamond, ["goldfish"] = Player.petInfo.goldfish,
        ["silverfish"] = Player.petInfo.silverfish, ["homeLevel"] = Player.petInfo.homeLevel, ["homeGrowthValue"] = Player.petInfo.homeGrowthValue,
        ["cats"] = Player.petInfo.petCatInfos, ["collections"] = Player.petInfo.collections, ["meowFriendCircles"] = Player.petInfo.meowFriendCircles
    };

    public Task InitPetData() => Init(petData, new(PetHome) { ["userId"] = Player.ObjectId });
    public Task<Row?> GetPetData() => Get(petData);
    public Task UpdatePetData() => Set(petData, PetHome, new() { ["userId"] = Player.ObjectId });

    /// <summary>The pet homes of these players, for what their cats have been up to.</summary>
    public Task<List<Row>?> GetMeowFriendCircles(IEnumerable<string> userIds) => If(() => Find(new Search("PetForm").OneOf("userId", userIds)));
}
