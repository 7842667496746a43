using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>A player's pet home. Friends can read it, too, for the stories of the cats.</summary>
public sealed class PetInfo : IRow
{
    public static string Class => "PetForm";

    public string userName = "";
    public int diamond, goldfish, silverfish, homeLevel;
    public float homeGrowthValue;
    [JsonPropertyName("cats")] public List<PetCatInfo> petCatInfos = [];

    /// <summary>Everything that the cats have found.</summary>
    public List<PetCollectionInfo> collections = [];

    /// <summary>
    /// The marker's position on the dice board, and the stake of the card that the player can draw; 0 for none.
    /// </summary>
    public int dicePosition, draw;

    /// <summary>The cats that this version knows. The row keeps the others unchanged.</summary>
    [JsonIgnore] public List<PetCatInfo> Cats =>
        petCatInfos.FindAll(static cat => PetConfigInfo.OfGame.FindCatConfig(cat.id) != null);

    public void Repair() => PetDataRepair.Repair(this);

    /// <summary>Sets up the home of a new player: some money, and a happy cat.</summary>
    public void Initialize(string name)
    {
        userName = name;
        diamond = 40;
        silverfish = 500;
    }
}

/// <summary>
/// The stories that the cats have told over months. They have their own class, because they are long and only friends
/// read them.
/// </summary>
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

    /// <summary>The cat's mood before the player's last long absence, and when that began.</summary>
    public int emotionBefore;
    public long beforeTime;
    public int money, food;
    public string career = "";
    public List<int> bookStage = [];
    public CatEventInfo goOutInfo = new(), foodInfo = new(), toyInfo = new();
}

/// <summary>An activity of a cat; the ID is -1 for none.</summary>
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
