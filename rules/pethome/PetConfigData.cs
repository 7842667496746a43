namespace Velmora.Rules;

/// <summary>What <c>data/pethome/pethome.json</c> holds: whom one can live with, and all they eat, play and do.</summary>
public sealed class PetConfigData
{
    public List<PetCat> cats = [];
    public List<PetFood> foods = [];
    public List<PetToy> toys = [];
    public List<PetEvent> events = [];
    public List<PetChatBubblel> chatBubblels = [];
    public List<PetPocketMoney> pocketMoney = [];
    public PetHomeGrowthValue homeGrowthValue = new();
}

public sealed class PetCat
{
    public int id;
    public string name = "", gender = "", character = "";
}

/// <summary>Yields between <see cref="minValue"/> and <see cref="maxValue"/> diamonds within its hours.</summary>
public sealed class PetFood
{
    public int id;
    public string name = "", describe = "";
    public int iconIndex, minValue, maxValue, duration, price;
}

/// <summary>Lifts the mood by its value within its hours.</summary>
public sealed class PetToy
{
    public int id;
    public string name = "", describe = "";
    public int iconIndex, value, duration, silverFish;
}

/// <summary>Where a cat goes by herself, what she tells of it, and what she brings.</summary>
public sealed class PetEvent
{
    public int id;
    public string name = "", content = "", location = "";
    public int weight, emotion, silverFish, diamond;
    public PetEventCollection collection = new();
    public List<PetEventCondition> conditions = [];
}

/// <summary>A thing that may be found there, and how likely, in percent, it is not.</summary>
public sealed class PetEventCollection
{
    public string code = "";
    public int probability;
}

/// <summary>Something about the cat; -1 asks for nothing.</summary>
public sealed class PetEventCondition
{
    public string key = "";
    public int value = -1, minValue = -1, maxValue = -1;
}

/// <summary>What a cat says now and then.</summary>
public sealed class PetChatBubblel
{
    public string content = "";
    public List<PetEventCondition> conditions = [];
}

/// <summary>A gift; with the value 0 the player chooses how much.</summary>
public sealed class PetPocketMoney
{
    public int id;
    public string name = "";
    public int value, minValue, maxValue;
}

public sealed class PetHomeGrowthValue
{
    /// <summary>The growth, counted from the beginning, that ends each level.</summary>
    public List<int> growthValue = [];
    public List<PetHomeUnlockContent> unlockContent = [];
}

/// <summary>A piece of furniture: the widget of this name is there from this growth on.</summary>
public sealed class PetHomeUnlockContent
{
    public string name = "";
    public int value;
    public string tips = "";
}
