using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// A player's pet home. The stored row also contains the <see cref="PetStories"/>, the only part that friends can read.
/// </summary>
public sealed class PetInfo : IRow
{
    public static string Class => "PetForm";

    public string userName = "";

    /// <summary>The player's balances in the pet home.</summary>
    public int diamond, goldfish, silverfish;
    public int homeLevel;

    /// <summary>The growth of the home since the beginning.</summary>
    public float homeGrowthValue;
    [JsonPropertyName("cats")] public List<PetCatInfo> petCatInfos = [];

    /// <summary>Everything that the cats have found.</summary>
    public List<PetCollectionInfo> collections = [];

    /// <summary>The marker's position on the dice board.</summary>
    public int dicePosition;

    /// <summary>The stake of the card that the player can draw; 0 for none.</summary>
    public int draw;

    /// <summary>
    /// The player's cats, without those that only a newer version knows. The row keeps those unchanged.
    /// </summary>
    [JsonIgnore] public List<PetCatInfo> Cats =>
        petCatInfos.FindAll(static cat => PetConfigInfo.OfGame.FindCatConfig(cat.id) != null);

    public void Repair() => PetDataRepair.Repair(this);

    /// <summary>Sets up the home of a new player. <see cref="Repair"/> adds the first cat.</summary>
    public void Initialize(string name)
    {
        userName = name;
        diamond = 40;
        silverfish = 500;
    }
}

/// <summary>
/// The stories that the cats have told in the last months. They are stored in the same row as <see cref="PetInfo"/>.
/// Clients only load them when somebody reads them, because they are long.
/// </summary>
public sealed class PetStories : IRow
{
    public static string Class => PetInfo.Class;

    public List<PetMeowFriendCircleInfo> meowFriendCircles = [];
}

/// <summary>A player's cat. All times are Unix times in seconds.</summary>
public sealed class PetCatInfo
{
    public int id;

    /// <summary>The cat's level; 0 for the first one.</summary>
    public int level;

    /// <summary>The cat's growth in the current level.</summary>
    public float growthValue;

    /// <summary>The cat's mood. From 100, the cat is very happy.</summary>
    public int emotion;
    public long emotionUpdateTime;

    /// <summary>The cat's mood before the player's last long absence.</summary>
    public int emotionBefore;

    /// <summary>When the player's last long absence began.</summary>
    public long beforeTime;

    /// <summary>The cat's pocket money in silverfish.</summary>
    public int money;

    /// <summary>What is left in the cat's bowl, in percent.</summary>
    public int food;
    public string career = "";

    /// <summary>How many stages of each book the cat has read in the current level.</summary>
    public List<int> bookStage = [];
    public CatEventInfo goOutInfo = new(), foodInfo = new(), toyInfo = new();
}

/// <summary>An outing, food or a toy of a cat.</summary>
public sealed class CatEventInfo
{
    /// <summary>ID of the outing, the food or the toy; -1 for none.</summary>
    public int id = -1;

    /// <summary>When the activity begins, as a Unix time in seconds.</summary>
    public long time;

    /// <summary>
    /// For food: the diamonds that the bowl yields in total. For outings: how often the cat could have come home but
    /// didn't, or <see cref="PetHomeRules.ReturnedWithLetter"/>.
    /// </summary>
    public int count;

    /// <summary>When the activity was last updated, as a Unix time in seconds.</summary>
    public long updateTime;
}

/// <summary>A thing that a player's cats have found.</summary>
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
    public string userId = "", userAvatarUrl = "", userName = "";

    /// <summary>The name of the cat. The field is stored with this misspelling.</summary>
    public string catNmae = "";
    public int catId, outingEventId;
    public long timeStamp;

    /// <summary>The code of the thing that the outing can bring, even if the cat hasn't found it.</summary>
    public string collectionCode = "";

    /// <summary>The value of the thing that the cat has found; 0 for none.</summary>
    public int collectionValue;

    /// <summary>Whether the player didn't have the thing before.</summary>
    public bool isNew;

    /// <summary>Whether the thing is more valuable than the one that the player had.</summary>
    public bool isRise;
}
