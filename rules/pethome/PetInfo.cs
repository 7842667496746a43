namespace Velmora.Rules;

/// <summary>A player's pet home, as its row has it. His friends read there, too, what his cats tell.</summary>
public sealed class PetInfo
{
    public const string Class = "PetForm", Stories = "meowFriendCircles";

    public int diamond, goldfish, silverfish, homeLevel;
    public float homeGrowthValue;
    public List<PetCatInfo> petCatInfos = [];

    /// <summary>All that his cats have found. Most deeds don't look at it.</summary>
    readonly Lazy<List<PetCollectionInfo>> found;
    public List<PetCollectionInfo> collections => found.Value;

    /// <summary>Where the marker stands on the dice board, and for how much a card waits there to be drawn; 0: none does.</summary>
    public int dicePosition, draw;

    public PetInfo(Row? row = null) => found = new(() => row?.As<List<PetCollectionInfo>>("collections")?.FindAll(static find => find?.code != null) ?? []);

    /// <summary>What a newcomer finds: some money, and a happy cat.</summary>
    public static PetInfo NewHome => new() { diamond = 40, silverfish = 500, petCatInfos = [new() { emotion = 100, bookStage = [0, 0, 0, 0] }] };

    /// <summary>There is always a cat in a home. One without hasn't come from the server yet.</summary>
    public bool IsRead() => petCatInfos.Count > 0;

    /// <summary>Those that this version knows. Others stay in the record as they are.</summary>
    public List<PetCatInfo> Cats => petCatInfos.FindAll(static cat => PetConfigInfo.OfGame.FindCatConfig(cat.id) != null);

    public static PetInfo Of(Row row) => PetTidy.Up(new(row)
    {
        diamond = row.Int("diamond"), goldfish = row.Int("goldfish"), silverfish = row.Int("silverfish"), homeLevel = row.Int("homeLevel"), homeGrowthValue = row.Float("homeGrowthValue"),
        petCatInfos = row.As<List<PetCatInfo>>("cats") ?? [], dicePosition = row.Int("dicePosition"), draw = row.Int("draw")
    });

    public void Write(Row row)
    {
        foreach (var (name, value) in ((string, int)[])[("diamond", diamond), ("goldfish", goldfish), ("silverfish", silverfish), ("homeLevel", homeLevel), ("dicePosition", dicePosition), ("draw", draw)]) row.Set(name, value);
        row.Set("homeGrowthValue", homeGrowthValue);
        row.Set("cats", petCatInfos);
        if (found.IsValueCreated) row.Set("collections", collections);
    }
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
