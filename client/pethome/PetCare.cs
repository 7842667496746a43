namespace Velmora.Client.PetHome;

/// <summary>One cat, and what the player does for her: meals, toys, pocket money, and an ear for her stories.</summary>
sealed class PetCare
{
    static readonly string[] answers = ["encourage", "cheers", "love", "Arrogant", "despise"];
    static readonly Own<CatState.Memory> catMoneyStateRefreshTime = new(static () => []);

    readonly PetView view;
    readonly PetCatItem item;
    readonly Household home;
    readonly PetCatInfo cat;

    public PetCare(PetView view, PetCatItem item, Household home, PetCatInfo cat)
    {
        (this.view, this.item) = (view, item);
        (this.home, this.cat) = (home, cat);
        string name = view.NameOf(cat);
        item.onCat = ShowWishes;
        item.onFood = () => view.foodView.Show(name, cat, Feed);
        item.onToy = () => view.toyView.Show(name, Play);
        item.onPocketMoney = () => view.pocketMoneyView.Show(name, home.Info.silverfish, cat.money, Give);
        item.onStudy = () => view.studyView.Show(name, cat);
    }

    static PetConfigInfo Tables => PetConfigInfo.OfGame;

    public void Show()
    {
        item.Show(home.IsAtHome(cat), cat);
        item.StopAnim();
        ShowThings();
        HideWishes();
    }

    /// <summary>Bowl, toy and mood: what the clocks change.</summary>
    public void ShowThings()
    {
        item.UpdateFood(Tables.FindFoodConfig(cat.foodInfo.id) is { } food ? $"item/food_{food.iconIndex}{(cat.food > 0 ? "" : "_empty")}" : "item/food_0_empty", cat.food);
        if (Tables.FindToyConfig(cat.toyInfo.id) is { } toy) item.ShowToy(toy.iconIndex); else item.HideToy();
        item.UpdateEmotion(cat.emotion);
    }

    public void ShowGrowth() => item.UpdateLevel(cat);

    public void Chat() => item.ShowChatBubblel(false, Tables.GetChatBubblelContent(cat, Random.Shared));

    void ShowWishes()
    {
        view.App.Sound.Play(home.IsAtHome(cat) ? "pethome/purr" : "ui/CommonButtonClick");
        view.OnHideAllCatGrowthBar();
        item.ShowGrowthValueAndButton();
        ShowInfo();
    }

    void ShowInfo() =>
        view.ShowInfo(Tables.FindCatConfig(cat.id)!, cat.level + 1, CatState.Of(cat, Tables.FindFoodConfig(cat.foodInfo.id), catMoneyStateRefreshTime.Value, DateTimeUtil.GetSecondsTimestamp(), Random.Shared));

    /// <summary>A letter is there until it is opened, whatever the player looks at before.</summary>
    public void HideWishes()
    {
        item.HideGrowthValueAndButton();
        if (home.HasLetter(cat) && cat.toyInfo.id < 0) item.ShowChatBubblel(true, "", OpenLetter);
    }

    void Feed(int food)
    {
        if (!view.Pays(home.Feed(cat, Tables.FindFoodConfig(food)!), view.foodView)) return;
        ShowThings();
        if (item.IsShowingWishes) ShowInfo();               // she isn't hungry any more
        Answer("pethome/eat");
    }

    /// <summary>She is glad first, and then she plays.</summary>
    void Play(int toy)
    {
        if (!view.Pays(home.Play(cat, Tables.FindToyConfig(toy)!), view.toyView)) return;
        view.OnHideAllCatGrowthBar();
        view.App.Calls.After(item.Node, Answer("pethome/meow_1"), ShowThings);
    }

    /// <returns>the seconds that it takes</returns>
    float Answer(string voice)
    {
        float takes = item.PlayAnim(answers[Random.Shared.Next(answers.Length)]);
        if (takes > 0) view.App.Sound.Play(voice);
        return takes;
    }

    void Give(int amount)
    {
        if (view.Pays(home.GivePocketMoney(cat, amount), view.pocketMoneyView)) item.UpdatePocketMoney(cat.money);
    }

    void OpenLetter()
    {
        if (home.OpenLetter(cat) is not { } story) return;
        view.App.Sound.Play("pethome/meow_2");
        item.HideChatbox();
        item.UpdateEmotion(cat.emotion);
        item.UpdatePocketMoney(cat.money);
        Panel.Of<MeowFriendCircleView>(view.Scene).ShowCatOutingEvent(story);
    }
}
