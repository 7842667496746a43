namespace Velmora.Client.PetHome;

/// <summary>
/// Handles what the player does for one cat: giving it food, toys, pocket money and books, and opening its letters.
/// </summary>
sealed class PetCare
{
    static readonly string[] reactions = ["encourage", "cheers", "love", "Arrogant", "despise"];
    static readonly PerPlayer<CatState.MoneyRequestTimes> catMoneyStateRefreshTime = new(static () => []);

    readonly PetView petView;
    readonly PetCatItem catItem;
    PetCatInfo lastState;

    public PetCare(PetView petView, PetCatItem catItem, PetCatInfo cat)
    {
        this.petView = petView;
        this.catItem = catItem;
        lastState = cat;
        string name = petView.NameOf(cat);
        catItem.onCat = ShowWishes;
        catItem.onFood = () => petView.foodView.Show(name, Cat, Feed);
        catItem.onToy = () => petView.toyView.Show(name, GiveToy);
        catItem.onPocketMoney =
            () => petView.pocketMoneyView.Show(name, UserManager.Instance.petInfo.silverfish, Cat.money,
                GivePocketMoney);
        catItem.onStudy = () => petView.studyView.Show(name, Cat);
    }

    /// <summary>
    /// The current state of the cat; the last known state if the signed-in player doesn't have this cat.
    /// </summary>
    PetCatInfo Cat => lastState = UserManager.Instance.petInfo.petCatInfos.Find(cat => cat.id == lastState.id)
        ?? lastState;

    static PetConfigInfo Tables => PetConfigInfo.OfGame;

    /// <summary>Updates the cat. If the player has opened the cat's wishes, they stay open.</summary>
    /// <param name="entryTime">when the player entered the room, in Unix seconds</param>
    public void Show(long entryTime)
    {
        catItem.Show(PetHomeRules.IsAtHome(Cat, entryTime), Cat);
        ShowNeeds();
        if (catItem.IsShowingWishes) return;
        catItem.StopAnim();
        HideWishes();
    }

    /// <summary>Updates bowl, toy and mood, which change with time.</summary>
    public void ShowNeeds()
    {
        var food = Tables.FindFoodConfig(Cat.foodInfo.id);
        bool isEmpty = food == null || Cat.food <= 0;
        catItem.UpdateFood($"item/food_{food?.iconIndex ?? 0}{(isEmpty ? "_empty" : "")}", Cat.food);
        if (Tables.FindToyConfig(Cat.toyInfo.id) is { } toy) catItem.ShowToy(toy.iconIndex);
        else catItem.HideToy();
        catItem.UpdateEmotion(Cat.emotion);
    }

    public void ShowGrowth() => catItem.UpdateLevel(Cat);

    /// <summary>Lets the cat say a random sentence.</summary>
    public void Chat() => catItem.ShowChatBubblel(false, Tables.GetChatBubblelContent(Cat, Random.Shared));

    void ShowWishes()
    {
        petView.App.Sound.Play(catItem.IsAtHome ? "pethome/purr" : "ui/CommonButtonClick");
        petView.OnHideAllCatGrowthBar();
        catItem.ShowGrowthValueAndButton();
        ShowInfo();
    }

    void ShowInfo() =>
        petView.ShowInfo(Tables.FindCatConfig(lastState.id)!, Cat.level + 1,
            CatState.Of(Cat, Tables.FindFoodConfig(Cat.foodInfo.id), catMoneyStateRefreshTime.Value,
                DateTimeUtil.GetSecondsTimestamp(), Random.Shared));

    /// <summary>Hides the cat's wishes. If the cat has brought a letter, the letter appears in their place.</summary>
    public void HideWishes()
    {
        catItem.HideGrowthValueAndButton();
        if (PetHomeRules.HasLetter(Cat)) catItem.ShowChatBubblel(true, "", OpenLetter);
    }

    async void Feed(int id)
    {
        var food = Tables.FindFoodConfig(id)!;
        var (isDone, diamonds) =
            await petView.Buy(new FeedCat(lastState.id, id, food.price, Cat.foodInfo.time), petView.foodView);
        if (!isDone) return;
        petView.ShowDiamonds(diamonds);
        ShowNeeds();
        if (catItem.IsShowingWishes) ShowInfo();               // the text may say that the cat is hungry
        React("pethome/eat");
    }

    /// <summary>Gives the cat a toy. The cat first reacts to the toy, and then plays with it.</summary>
    async void GiveToy(int id)
    {
        var toy = Tables.FindToyConfig(id)!;
        var (isDone, _) = await petView.Buy(new GiveToy(lastState.id, id, toy.silverFish, Cat.toyInfo.time),
            petView.toyView);
        if (!isDone) return;
        petView.OnHideAllCatGrowthBar();
        float reactionTime = React(Random.Shared.Next(2) == 0 ? "pethome/meow_1" : "pethome/meow_3");
        petView.App.Scheduler.After(catItem.Node, reactionTime, ShowNeeds);
    }

    /// <summary>Plays a random reaction of the cat, with a sound.</summary>
    /// <returns>duration of the reaction in seconds</returns>
    float React(string voice)
    {
        float duration = catItem.PlayAnim(reactions[Random.Shared.Next(reactions.Length)]);
        if (duration > 0) petView.App.Sound.Play(voice);
        return duration;
    }

    async void GivePocketMoney(int amount)
    {
        if (await petView.Buy(new GivePocketMoney(lastState.id, amount, Cat.money),
            petView.pocketMoneyView) is not (true, _))
            return;
        catItem.UpdatePocketMoney(Cat.money);
        if (catItem.IsShowingWishes) ShowInfo();               // the text may say that the cat has no money
    }

    async void OpenLetter()
    {
        if (await petView.Execute(new OpenCatLetter(lastState.id, Cat.goOutInfo.time)) is not (true, { } story)) return;
        petView.App.Sound.Play("pethome/meow_2");
        catItem.HideChatbox();
        catItem.UpdateEmotion(Cat.emotion);
        catItem.UpdatePocketMoney(Cat.money);
        Panel.GetOrCreate<MeowFriendCircleView>(petView.Scene).ShowCatOutingEvent(story);
    }
}
