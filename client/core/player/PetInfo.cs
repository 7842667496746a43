namespace Velmora.Client.Core;

/// <summary>The player's pet home, as it is stored on the device and in the cloud.</summary>
public sealed class PetInfo
{
    /// <summary>Rises with every save: the copy with the higher one is newer.</summary>
    public int version;
    public int diamond, goldfish, silverfish, homeLevel;
    public float homeGrowthValue;
    public List<PetCatInfo> petCatInfos = [];
    public List<PetCollectionInfo> collections = [];
    public List<PetMeowFriendCircleInfo> meowFriendCircles = [];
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
