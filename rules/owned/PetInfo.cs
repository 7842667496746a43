using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>A player's pet home. His friends read there, too, what his cats tell.</summary>
public sealed class PetInfo : IRow
{
    public static string Class => "PetForm";

    public string userName = "";
    public int diamond, goldfish, silverfish, homeLevel;
    public float homeGrowthValue;
    [JsonPropertyName("cats")] public List<PetCatInfo> petCatInfos = [];

    /// <summary>All that his cats have found.</summary>
    public List<PetCollectionInfo> collections = [];

    /// <summary>Where the marker stands on the dice board, and for how much a card waits there to be drawn; 0: none does.</summary>
    public int dicePosition, draw;

    /// <summary>Those that this version knows. Others stay in the record as they are.</summary>
    [JsonIgnore] public List<PetCatInfo> Cats => petCatInfos.FindAll(static cat => PetConfigInfo.OfGame.FindCatConfig(cat.id) != null);

    public void Mend() => PetTidy.Up(this);

    /// <summary>What a newcomer finds: some money, and a happy cat.</summary>
    public void Begin(string name) => (userName, diamond, silverfish) = (name, 40, 500);
}

/// <summary>What his cats have told in months: long, and read by friends alone.</summary>
public sealed class PetStories : IRow
{
    public static string Class => PetInfo.Class;

    public List<PetMeowFriendCircleInfo> meowFriendCircles = [];
}

public sealed class PetCatInfo
{
    public int id, level;
    public float growthValue;
    public int emotion;
    public long emotionUpdateTime;

    /// <summary>How she was when he was last away for long, and when that began.</summary>
    public int emotionBefore;
    public long beforeTime;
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
