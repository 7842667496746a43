namespace Velmora.Rules;

/// <summary>What <c>data/pethome/pethome.json</c> holds: whom one can live with, and all they eat, play and do.</summary>
public sealed class PetConfigData
{
    /// <summary>Whom one can live with.</summary>
    public List<PetCat> cats = [];

    /// <summary>What they eat, the free one first.</summary>
    public List<PetFood> foods = [];

    /// <summary>What they play with.</summary>
    public List<PetToy> toys = [];

    /// <summary>Where they go by themselves. New ones stand at the end.</summary>
    public List<PetEvent> events = [];

    /// <summary>What they say now and then.</summary>
    public List<PetChatBubblel> chatBubblels = [];

    /// <summary>What a player can give them for their way.</summary>
    public List<PetPocketMoney> pocketMoney = [];

    /// <summary>How the home grows with its cats.</summary>
    public PetHomeGrowthValue homeGrowthValue = new();
}

/// <summary>Somebody to live with.</summary>
public sealed class PetCat
{
    /// <summary>His place in the list, by which players keep him.</summary>
    public int id;

    /// <summary>A term of the texts.</summary>
    public string name = "", gender = "", character = "";
}

/// <summary>Yields between <see cref="minValue"/> and <see cref="maxValue"/> diamonds within its hours.</summary>
public sealed class PetFood
{
    /// <summary>Its place in the list, by which players keep it.</summary>
    public int id;

    /// <summary>A term of the texts.</summary>
    public string name = "", describe = "";

    /// <summary>The number of its picture.</summary>
    public int iconIndex;

    /// <summary>Diamonds that a full bowl brings, at least and at most.</summary>
    public int minValue, maxValue;

    /// <summary>Hours for which a bowl lasts.</summary>
    public int duration;

    /// <summary>Silver fish that it costs.</summary>
    public int price;
}

/// <summary>Lifts the mood by its value within its hours.</summary>
public sealed class PetToy
{
    /// <summary>Its place in the list, by which players keep it.</summary>
    public int id;

    /// <summary>A term of the texts.</summary>
    public string name = "", describe = "";

    /// <summary>The number of its picture.</summary>
    public int iconIndex;

    /// <summary>By how much it lifts the mood.</summary>
    public int value;

    /// <summary>Hours that it takes for that.</summary>
    public int duration;

    /// <summary>What it costs of them.</summary>
    public int silverFish;
}

/// <summary>Where a cat goes by herself, what she tells of it, and what she brings.</summary>
public sealed class PetEvent
{
    /// <summary>Its place in the list, by which players keep it.</summary>
    public int id;

    /// <summary>Its picture's, <c>art/items/outing_NAME.svg</c>.</summary>
    public string name = "";

    /// <summary>What she tells, and where she was: terms of the texts.</summary>
    public string content = "", location = "";

    /// <summary>How often it is drawn, beside those of the others that she could go to.</summary>
    public int weight;

    /// <summary>By how much it changes her mood, her purse, and the player's diamonds.</summary>
    public int emotion, silverFish, diamond;

    /// <summary>What she may find there.</summary>
    public PetEventCollection collection = new();

    /// <summary>She goes there only if all of them hold.</summary>
    public List<PetEventCondition> conditions = [];
}

/// <summary>A thing that may be found there.</summary>
public sealed class PetEventCollection
{
    /// <summary>The thing's, in <c>collections.json</c>.</summary>
    public string code = "";

    /// <summary>How likely, in percent, it is not found.</summary>
    public int probability;
}

/// <summary>Something about the cat; -1 asks for nothing.</summary>
public sealed class PetEventCondition
{
    /// <summary>What it asks for: "CatId", "Food", "Money" or "Emotion".</summary>
    public string key = "";

    /// <summary>Exactly so much, at least and at most so much.</summary>
    public int value = -1, minValue = -1, maxValue = -1;
}

/// <summary>What a cat says now and then.</summary>
public sealed class PetChatBubblel
{
    /// <summary>A term of the texts.</summary>
    public string content = "";

    /// <summary>She says it only if all of them hold.</summary>
    public List<PetEventCondition> conditions = [];
}

/// <summary>Silver fish that a player gives her.</summary>
public sealed class PetPocketMoney
{
    /// <summary>Its place in the list.</summary>
    public int id;

    /// <summary>A term of the texts.</summary>
    public string name = "";

    /// <summary>How much; with 0 the player chooses.</summary>
    public int value;

    /// <summary>Between which amounts he does.</summary>
    public int minValue, maxValue;
}

/// <summary>How the home grows with what its cats read.</summary>
public sealed class PetHomeGrowthValue
{
    /// <summary>The growth, counted from the beginning, that ends each level.</summary>
    public List<int> growthValue = [];

    /// <summary>What comes into the room, the first one first.</summary>
    public List<PetHomeUnlockContent> unlockContent = [];
}

/// <summary>A piece of furniture.</summary>
public sealed class PetHomeUnlockContent
{
    /// <summary>The widget that is there from then on.</summary>
    public string name = "";

    /// <summary>The growth from which on it is there.</summary>
    public int value;

    /// <summary>What is said before, with the growth that is missing for {0}: a term of the texts.</summary>
    public string tips = "";
}
