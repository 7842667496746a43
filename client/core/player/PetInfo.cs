using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>The player's pet home, as it is stored on the device and in the cloud.</summary>
public sealed class PetInfo
{
    const string Kept = "local-petInfo", Owner = "local-petInfo-userId";

    /// <summary>Rises with every save: the copy with the higher one is newer.</summary>
    public int version;
    public int diamond, goldfish, silverfish, homeLevel;
    public float homeGrowthValue;
    public List<PetCatInfo> petCatInfos = [];
    public List<PetCollectionInfo> collections = [];
    public List<PetMeowFriendCircleInfo> meowFriendCircles = [];

    /// <summary>What a newcomer finds: some money, and a happy cat.</summary>
    public static PetInfo NewHome => new() { diamond = 40, silverfish = 500, petCatInfos = [new() { emotion = 100, bookStage = [0, 0, 0, 0] }] };

    /// <summary>There is always a cat in a home. One without hasn't come from the server yet, and nobody may save it.</summary>
    public bool IsRead() => petCatInfos.Count > 0;

    /// <summary>This device's copy, unless it is another player's.</summary>
    public static PetInfo? OnDevice(Preferences preferences)
    {
        if (preferences.GetText(Owner) != UserManager.Instance.ObjectId || !preferences.Has(Kept)) return null;
        try { return JsonSerializer.Deserialize<PetInfo>(preferences.GetText(Kept), CloudJson.Options)?.Whole(); }
        catch (JsonException) { return null; }
    }

    /// <summary>A record with holes in it has all its lists again, and a cat.</summary>
    PetInfo Whole()
    {
        (petCatInfos, collections, meowFriendCircles) = (petCatInfos ?? [], collections ?? [], meowFriendCircles ?? []);
        if (!IsRead()) petCatInfos.AddRange(NewHome.petCatInfos);
        return this;
    }

    /// <param name="owner">whose home it is, also when he has been signed out meanwhile</param>
    public void KeepOnDevice(Preferences preferences, string owner)
    {
        preferences.SetText(Kept, JsonSerializer.Serialize(this, CloudJson.Options));
        preferences.SetText(Owner, owner);
    }

    /// <summary>Stories from before those that it has.</summary>
    public void Remember(List<PetMeowFriendCircleInfo> stories)
    {
        long oldest = meowFriendCircles.FirstOrDefault()?.timeStamp ?? long.MaxValue;
        meowFriendCircles.InsertRange(0, stories.TakeWhile(story => story?.timeStamp < oldest));
    }

    public static PetInfo Of(Row row) => new PetInfo
    {
        version = row.Int("version"), diamond = row.Int("diamond"), goldfish = row.Int("goldfish"), silverfish = row.Int("silverfish"),
        homeLevel = row.Int("homeLevel"), homeGrowthValue = row.Float("homeGrowthValue"), petCatInfos = row.As<List<PetCatInfo>>("cats")!,
        collections = row.As<List<PetCollectionInfo>>("collections")!, meowFriendCircles = row.As<List<PetMeowFriendCircleInfo>>("meowFriendCircles")!
    }.Whole();
}

public sealed class PetCatInfo
{
    public int id, level;
    public float growthValue;
    public int emotion;
    public long emotionUpdateTime;
    public int money, food;
    public string career = "";
    public List<int> bookStage = [];
    public CatEventInfo goOutInfo = new(), foodInfo = new(), toyInfo = new();
}

/// <summary>What a cat is doing; id -1: nothing.</summary>
public sealed class CatEventInfo
{
    public int id = -1;
    public long time;
    public int count;
    public long updateTime;
}

public sealed class PetCollectionInfo
{
    public string code = "";
    public int value, rarity;
    public long createTime, updateTime;
    public bool isNew;
}

/// <summary>A post about a cat's outing, shown to friends.</summary>
public sealed class PetMeowFriendCircleInfo
{
    public string userId = "", userAvatarUrl = "", userName = "", catNmae = "";
    public int catId, outingEventId;
    public long timeStamp;
    public string collectionCode = "";
    public int collectionValue;
    public bool isNew, isRise;
}
