namespace Velmora.Client.PetHome;

/// <summary>
/// Handles what the player does for one cat: giving it food, toys, pocket money and books, and opening its letters.
/// </summary>
sealed class PetCare
{
    static readonly string[] reactions = ["encourage", "cheers", "love", "Arrogant", "despise"];
    static readonly PerPlayer<CatState.Memory> catMoneyStateRefreshTime = new(static () => []);

    readonly PetView view;
    readonly PetCatItem item;
    PetCatInfo lastState;

    public PetCare(PetView view, PetCatItem item, PetCatInfo cat)
    {
        this.view = view;
        this.item = item;
        lastState = cat;
        string name = view.NameOf(cat);
        item.onCat = ShowWishes;
        item.onFood = () => view.foodView.Show(name, Cat, Feed);
        item.onToy = () => view.toyView.Show(name, Play);
        item.onPocketMoney =
            () => view.pocketMoneyView.Show(name, UserManager.Instance.petInfo.silverfish, Cat.money, GivePocketMoney);
        item.onStudy = () => view.studyView.Show(name, Cat);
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
        item.Show(PetHomeRules.IsAtHome(Cat, entryTime), Cat);
        ShowNeeds();
        if (item.IsShowingWishes) return;
        item.StopAnim();
        HideWishes();
    }

    /// <summary>Updates bowl, toy and mood, which change with time.</summary>
    public void ShowNeeds()
    {
        item.UpdateFood(Tables.FindFoodConfig(Cat.foodInfo.id) is { } food
            ? $"item/food_{food.iconIndex}{(Cat.food > 0 ? "" : "_empty")}" : "item/food_0_empty", Cat.food);
        if (Tables.FindToyConfig(Cat.toyInfo.id) is { } toy) item.ShowToy(toy.iconIndex); else item.HideToy();
        item.UpdateEmotion(Cat.emotion);
    }

    public void ShowGrowth() => item.UpdateLevel(Cat);

    /// <summary>Lets the cat say a random sentence.</summary>
    public void Chat() => item.ShowChatBubblel(false, Tables.GetChatBubblelContent(Cat, Random.Shared));

    void ShowWishes()
    {
        view.App.Sound.Play(item.IsAtHome ? "pethome/purr" : "ui/CommonButtonClick");
        view.OnHideAllCatGrowthBar();
        item.ShowGrowthValueAndButton();
        ShowInfo();
    }

    void ShowInfo() =>
        view.ShowInfo(Tables.FindCatConfig(lastState.id)!, Cat.level + 1,
            CatState.Of(Cat, Tables.FindFoodConfig(Cat.foodInfo.id), catMoneyStateRefreshTime.Value,
                DateTimeUtil.GetSecondsTimestamp(), Random.Shared));

    /// <summary>Hides the cat's wishes. If the cat has brought a letter, the letter appears in their place.</summary>
    public void HideWishes()
    {
        item.HideGrowthValueAndButton();
        if (PetHomeRules.HasLetter(Cat)) item.ShowChatBubblel(true, "", OpenLetter);
    }

    async void Feed(int id)
    {
        var food = Tables.FindFoodConfig(id)!;
        var (isDone, diamonds) =
            await view.Buy(new FeedCat(lastState.id, id, food.price, Cat.foodInfo.time), view.foodView);
        if (!isDone) return;
        view.ShowDiamonds(diamonds);
        ShowNeeds();
        if (item.IsShowingWishes) ShowInfo();               // the text may say that the cat is hungry
        React("pethome/eat");
    }

    /// <summary>Gives the cat a toy. The cat first reacts to the toy, and then plays with it.</summary>
    async void Play(int id)
    {
        var toy = Tables.FindToyConfig(id)!;
        var (isDone, _) = await view.Buy(new GiveToy(lastState.id, id, toy.silverFish, Cat.toyInfo.time), view.toyView);
        if (!isDone) return;
        view.OnHideAllCatGrowthBar();
        view.App.Scheduler.After(item.Node, React(Random.Shared.Next(2) == 0 ? "pethome/meow_1" : "pethome/meow_3"),
            ShowNeeds);
    }

    /// <summary>Plays a random reaction of the cat, with a sound.</summary>
    /// <returns>duration of the reaction in seconds</returns>
    float React(string voice)
    {
        float duration = item.PlayAnim(reactions[Random.Shared.Next(reactions.Length)]);
        if (duration > 0) view.App.Sound.Play(voice);
        return duration;
    }

    async void GivePocketMoney(int amount)
    {
        if (await view.Buy(new GivePocketMoney(lastState.id, amount, Cat.money), view.pocketMoneyView) is not (true, _))
            return;
        item.UpdatePocketMoney(Cat.money);
        if (item.IsShowingWishes) ShowInfo();               // the text may say that the cat has no money
    }

    async void OpenLetter()
    {
        if (await view.Execute(new OpenCatLetter(lastState.id, Cat.goOutInfo.time)) is not (true, { } story)) return;
        view.App.Sound.Play("pethome/meow_2");
        item.HideChatbox();
        item.UpdateEmotion(Cat.emotion);
        item.UpdatePocketMoney(Cat.money);
        Panel.GetOrCreate<MeowFriendCircleView>(view.Scene).ShowCatOutingEvent(story);
    }
}
