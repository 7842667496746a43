namespace Velmora.Rules;

/// <summary>
/// The content of <c>data/pethome/pethome.json</c>: the cats, and everything that they eat, play with and do.
/// </summary>
public sealed class PetConfigData
{
    /// <summary>The cats that can live in the home.</summary>
    public List<PetCat> cats = [];

    /// <summary>The food for cats. The free food comes first.</summary>
    public List<PetFood> foods = [];

    /// <summary>The cats' toys.</summary>
    public List<PetToy> toys = [];

    /// <summary>Where cats go on their own. New outings go to the end.</summary>
    public List<PetEvent> events = [];

    /// <summary>Sentences that cats say now and then.</summary>
    public List<PetChatBubblel> chatBubblels = [];

    /// <summary>The amounts of pocket money that a player can give a cat.</summary>
    public List<PetPocketMoney> pocketMoney = [];

    /// <summary>How the home grows with its cats.</summary>
    public PetHomeGrowthValue homeGrowthValue = new();
}

/// <summary>A cat that can live in the home.</summary>
public sealed class PetCat
{
    /// <summary>The cat's position in the list, by which players' data refer to it.</summary>
    public int id;

    /// <summary>Keys in the texts, for what players read about the cat.</summary>
    public string name = "", gender = "", character = "";
}

/// <summary>Food for a cat. A full bowl yields diamonds while it lasts.</summary>
public sealed class PetFood
{
    /// <summary>The food's position in the list, by which players' data refer to it.</summary>
    public int id;

    /// <summary>Keys in the texts. name: what the food is called. describe: what players read about the food.</summary>
    public string name = "", describe = "";

    /// <summary>The number of the food's picture.</summary>
    public int iconIndex;

    /// <summary>Diamonds that a full bowl yields: a random number from minValue to maxValue.</summary>
    public int minValue, maxValue;

    /// <summary>Hours for which a full bowl lasts.</summary>
    public int duration;

    /// <summary>Price in silverfish.</summary>
    public int price;
}

/// <summary>A toy. It improves a cat's mood little by little.</summary>
public sealed class PetToy
{
    /// <summary>The toy's position in the list, by which players' data refer to it.</summary>
    public int id;

    /// <summary>Keys in the texts. name: what the toy is called. describe: what players read about the toy.</summary>
    public string name = "", describe = "";

    /// <summary>The number of the toy's picture.</summary>
    public int iconIndex;

    /// <summary>How much the toy improves the mood in total.</summary>
    public int value;

    /// <summary>Hours for which a cat plays with the toy.</summary>
    public int duration;

    /// <summary>Price in silverfish.</summary>
    public int silverFish;
}

/// <summary>An outing of a cat: where it goes, what it tells, and what it brings.</summary>
public sealed class PetEvent
{
    /// <summary>The outing's position in the list, by which players' data refer to it.</summary>
    public int id;

    /// <summary>Name of the outing's picture, <c>art/items/outing_NAME.svg</c>.</summary>
    public string name = "";

    /// <summary>Keys in the texts. content: the story that the cat tells. location: where it was.</summary>
    public string content = "", location = "";

    /// <summary>How often this outing is drawn, compared with the others that are open to the cat.</summary>
    public int weight;

    /// <summary>
    /// The gains of the outing. emotion: to the cat's mood. silverFish: to its pocket money. diamond: to the player's
    /// diamonds.
    /// </summary>
    public int emotion, silverFish, diamond;

    /// <summary>The thing that the cat can find on this outing.</summary>
    public PetEventCollection collection = new();

    /// <summary>The cat only goes there if all of these conditions are met.</summary>
    public List<PetEventCondition> conditions = [];
}

/// <summary>A thing that a cat can find on an outing.</summary>
public sealed class PetEventCollection
{
    /// <summary>The thing's code in <c>collections.json</c>.</summary>
    public string code = "";

    /// <summary>Probability in percent that the cat does not find it.</summary>
    public int probability;
}

/// <summary>A condition about a cat. A value of -1 isn't checked.</summary>
public sealed class PetEventCondition
{
    /// <summary>The checked value: "CatId", "Food", "Money" or "Emotion".</summary>
    public string key = "";

    /// <summary>value: the exact value. minValue and maxValue: the lowest and the highest one.</summary>
    public int value = -1, minValue = -1, maxValue = -1;
}

/// <summary>Something that a cat says now and then.</summary>
public sealed class PetChatBubblel
{
    /// <summary>Key of the text.</summary>
    public string content = "";

    /// <summary>The cat only says it if all of these conditions are met.</summary>
    public List<PetEventCondition> conditions = [];
}

/// <summary>Silverfish that a player can give a cat.</summary>
public sealed class PetPocketMoney
{
    /// <summary>The entry's position in the list.</summary>
    public int id;

    /// <summary>Key of the entry's name in the texts.</summary>
    public string name = "";

    /// <summary>The amount; 0 lets the player choose.</summary>
    public int value;

    /// <summary>The amounts from which the player can choose: from minValue to maxValue.</summary>
    public int minValue, maxValue;
}

/// <summary>How the home grows when its cats read.</summary>
public sealed class PetHomeGrowthValue
{
    /// <summary>The growth that ends each level, counted from the beginning.</summary>
    public List<int> growthValue = [];

    /// <summary>The furniture, in the order in which it appears.</summary>
    public List<PetHomeUnlockContent> unlockContent = [];
}

/// <summary>A piece of furniture.</summary>
public sealed class PetHomeUnlockContent
{
    /// <summary>The widget that appears.</summary>
    public string name = "";

    /// <summary>The growth at which it appears.</summary>
    public int value;

    /// <summary>Key of the text that is shown before that. {0} stands for the missing growth.</summary>
    public string tips = "";
}
