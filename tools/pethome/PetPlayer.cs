namespace Velmora.Tools;

/// <summary>Executes player actions in a pet home, with or without a server.</summary>
interface IPetHomeActions
{
    PetInfo Info { get; }

    /// <exception cref="CloudException">The action was rejected, or there was no response.</exception>
    Task<T> Apply<T>(PlayerAction<T> action);
}

/// <summary>
/// A simulated player who looks after a cat. The player buys food for the time until the next visit, gives the cat toys
/// if its mood is bad, and gives it pocket money. They spend all diamonds on the dice board, and all goldfish on books.
/// They add up all changes of their balances that the game reports.
/// </summary>
sealed class PetPlayer(IPetHomeActions actions, PetLife life)
{
    const int GoodMood = 85, FullPurse = 300, Reserve = 120, PocketMoney = 100;

    /// <summary>Whether the player has seen something new on this day.</summary>
    bool hadNews;

    public int Diamonds { get; private set; }
    public int Goldfish { get; private set; }
    public int Silverfish { get; private set; }

    static PetConfigInfo Tables => PetConfigInfo.OfGame;

    PetInfo Info => actions.Info;
    PetCatInfo Cat => Info.Cats[0];

    /// <summary>Reads the balances at the start. After that, only the reported changes count.</summary>
    public void ReadBalances()
    {
        Diamonds = Info.diamond;
        Goldfish = Info.goldfish;
        Silverfish = Info.silverfish;
    }

    /// <param name="hoursAway">hours until the next visit</param>
    public async Task Visit(float hoursAway)
    {
        await UpdateHome(enters: true);
        if (PetHomeRules.HasLetter(Cat)) await OpenLetter();
        if (Cat.foodInfo.id < 0 || Cat.food <= 25 || hoursAway > 5) await Feed(hoursAway);
        if (Cat.emotion < GoodMood && Cat.toyInfo.id < 0 && FindToy(hoursAway) is { } toy) await Play(toy);
        if (Cat.money < FullPurse && Info.silverfish > Reserve + 150) await GiveMoney();
        while (Info.diamond > 0 || Info.draw > 0)           // again, because books can yield diamonds
        {
            while (Info.draw > 0 || Info.diamond > 0)
                if (Info.draw > 0) await Draw();
                else await Roll(Info.diamond >= 30 ? 2 : 1);
            int book = CheapestBook();
            while (PetHomeRules.GetBookPrice(Cat, book) <= Info.goldfish)
            {
                await Read(book);
                book = CheapestBook();
            }
        }
    }

    /// <summary>Returns the best toy that the player can afford and that won't last until the next visit.</summary>
    PetToy? FindToy(float hoursAway) => Tables.petConfigData.toys.FindLast(toy =>
        Info.silverfish - toy.silverFish >= Reserve && toy.duration < hoursAway);

    public async Task UpdateHome(bool enters) => Diamonds += await actions.Apply(new UpdatePetHome(enters));

    public void EndDay()
    {
        life.RecordDay(hadNews, Cat.level + 1, Info.homeLevel + 1, Info.collections.Count);
        hadNews = false;
    }

    async Task OpenLetter()
    {
        var story = await actions.Apply(new OpenCatLetter(Cat.id, Cat.goOutInfo.time));
        Diamonds += Tables.FindGoOutEventConfig(story.outingEventId)!.diamond;
        bool isUnread = life.Stories.Add(story.outingEventId);
        hadNews |= isUnread || story.isNew || story.isRise;
    }

    async Task Feed(float hoursAway)
    {
        var affordable = Tables.petConfigData.foods.Where(food => food.price <= Info.silverfish);
        var food = affordable.MaxBy(food =>
            (food.minValue + food.maxValue) / 2f * Math.Min(1, hoursAway / food.duration) - food.price / 100f)!;
        Diamonds += await actions.Apply(new FeedCat(Cat.id, food.id, food.price, Cat.foodInfo.time));
        Silverfish -= food.price;
    }

    async Task Play(PetToy toy)
    {
        await actions.Apply(new GiveToy(Cat.id, toy.id, toy.silverFish, Cat.toyInfo.time));
        Silverfish -= toy.silverFish;
    }

    async Task GiveMoney()
    {
        await actions.Apply(new GivePocketMoney(Cat.id, PocketMoney, Cat.money));
        Silverfish -= PocketMoney;
    }

    async Task Roll(int stake)
    {
        var roll = await actions.Apply(new RollDice(Info.dicePosition, stake));
        life.Rolls++;
        Diamonds -= stake;
        AddGain(roll.Kind, roll.Amount);
    }

    async Task Draw()
    {
        var prize = await actions.Apply(new DrawCard(Unlocked: new bool[5]));
        AddGain(prize.Kind, prize.Amount);
    }

    void AddGain(CardRarityEnum kind, long amount)
    {
        if (kind == CardRarityEnum.Diamond) Diamonds += (int)amount;
        else if (kind == CardRarityEnum.SilverFish) Silverfish += (int)amount;
        else Goldfish = Math.Max(Goldfish + (int)amount, 0);
    }

    int CheapestBook() => Enumerable.Range(0, PetHomeRules.BookCount)
        .MinBy(book => PetHomeRules.GetBookPrice(Cat, book) ?? int.MaxValue);

    async Task Read(int book)
    {
        var price = PetHomeRules.GetBookPrice(Cat, book)!.Value;
        var levelBefore = Info.homeLevel;
        var growthBefore = Info.homeGrowthValue;
        int diamonds = await actions.Apply(new ReadBook(Cat.id, Cat.level, book, Cat.bookStage[book]));
        Goldfish -= price;
        Diamonds += diamonds;
        hadNews |= diamonds > 0 || Info.homeLevel > levelBefore
            || Tables.petConfigData.homeGrowthValue.unlockContent.Exists(piece =>
                growthBefore < piece.value && piece.value <= Info.homeGrowthValue);
    }
}
