using Velmora.Screen.Motion;

namespace Velmora.Client.PetHome;

/// <summary>
/// A room and its cat. All that happens here are the rules of <see cref="Household"/>; this shows them, runs their clocks while
/// the player is in, and saves.
/// </summary>
public sealed class PetView : Panel
{
    const float Minute = 60;

    static readonly string[] answers = ["encourage", "cheers", "love", "Arrogant", "despise"];
    static readonly CatState.Memory catMoneyStateRefreshTime = [];

    [Id] readonly Node room = null!, catMask = null!;
    [Id("petCatItem")] readonly Node[] places = null!;
    [Id] readonly Widget homeLevelText = null!, homeFill = null!, homeProgressText = null!, homeGrowthValueText = null!, homeTipsText = null!;
    [Id] readonly Widget goldFishText = null!, silverFishText = null!, diamondText = null!, diceBtn = null!, feedBtn = null!, bookBtn = null!;
    [Id] readonly Rows catAvatars = null!;
    [Id("petInfoView")] readonly Node info = null!;

    PetCatItem[] petCatItems = [];
    CountingLabel[] balances = [];
    PetRoom walls = null!;
    PetFoodView foodView = null!;
    PetToyView toyView = null!;
    PetStudyView studyView = null!;
    PetPocketMoneyView pocketMoneyView = null!;
    PetInfoView petInfoView = null!;
    Household home = null!;
    float showChatBubblelInterval, updateFoodInterval, updateToyInterval, updateNatureEmotionInterval;
    float shownGrowth;
    bool isIn;

    public PetView() : base("pethome", opens: static sounds => sounds.PlayCommonButtonClick(), closes: static sounds => sounds.PlayCommonButtonClick()) => Feedbacks = "Hero";

    static UserManager Player => UserManager.Instance;

    protected override void OnCreate()
    {
        walls = room.Attach(new PetRoom());
        petCatItems = [.. places.Select(static place => place.Attach(new PetCatItem()))];
        (foodView, toyView, studyView, pocketMoneyView) = (Inside("foodView", new PetFoodView()), Inside("toyView", new PetToyView()), Inside("studyView", new PetStudyView()), Inside("pocketMoneyView", new PetPocketMoneyView()));
        petInfoView = info.Attach(new PetInfoView());
        studyView.onBuyClick = OnBuyBook;
        balances = [new(goldFishText, static () => Player.petInfo.goldfish), new(silverFishText, static () => Player.petInfo.silverfish), new(diamondText, static () => Player.petInfo.diamond)];
        catAvatars.Bind = FillAvatar;
        catAvatars.OnTap(i => ShowBooks(home.Cats[i]));
        ((Widget)catMask).Clicked += OnHideAllCatGrowthBar;
        diceBtn.Clicked += ShowBoard;
        feedBtn.Clicked += () => Of<MeowFriendCircleView>(Scene).Open();
        bookBtn.Clicked += () => Of<CollectionView>(Scene).Open();
    }

    /// <summary>A home that hasn't been read yet would be saved as an empty one.</summary>
    public override async void Open()
    {
        if (!IsOpen && !Player.petInfo.IsRead()) await Waiting.For(Scene.Root, LoginManager.Record);
        if (IsDestroyed) return;
        if (Player.petInfo.IsRead()) base.Open();
        else Say("服务器繁忙，请稍后再试");
    }

    protected override void OnShow()
    {
        (isIn, home) = (true, new(Player.petInfo));
        foreach (var balance in balances) balance.Jump();
        home.Refresh();
        Of<CollectionView>(Scene);                                  // shows what was there when he first came in
        (updateFoodInterval, updateToyInterval, updateNatureEmotionInterval) = (Minute, Minute, 30 * Minute);
        OnHideAllCatGrowthBar();
        ShowCats();
        ShowHome(isNew: false);
        UpdatePetData(false);
    }

    protected override void OnHide()
    {
        if (!isIn) return;
        isIn = false;
        UpdatePetData(true);
    }

    /// <summary>Leaving the game is leaving home, too.</summary>
    protected override void OnDestroy() => OnHide();

    /// <summary>The device always keeps it; the cloud when the player goes.</summary>
    public void UpdatePetData(bool isUpdateCloudData)
    {
        if (home.Info != Player.petInfo) return;                    // somebody else has signed in
        Player.petInfo.version++;
        if (isUpdateCloudData) _ = TapDataStorage.Instance.UpdatePetData();
        Player.petInfo.KeepOnDevice(App.Preferences);
    }

    // ---- what it shows

    void ShowCats()
    {
        for (int i = 0; i < petCatItems.Length; i++)
            if (i < home.Cats.Count) ShowCat(petCatItems[i], home.Cats[i]); else petCatItems[i].Hide();
        catAvatars.Count = home.Cats.Count;
        UpdateCatAvatarItem();
    }

    void ShowCat(PetCatItem item, PetCatInfo cat)
    {
        item.onCat = () => ShowWishes(item, cat);
        item.onFood = () => foodView.Show(NameOf(cat), food => Feed(item, cat, food));
        item.onToy = () => toyView.Show(NameOf(cat), toy => Play(item, cat, toy));
        item.onPocketMoney = () => pocketMoneyView.Show(NameOf(cat), Player.petInfo.silverfish, cat.money, amount => Give(item, cat, amount));
        item.onStudy = () => ShowBooks(cat);
        item.Show(home.IsAtHome(cat), cat);
        item.StopAnim();
        item.HideChatbox();
        ShowThings(item, cat);
        if (home.HasLetter(cat)) item.ShowChatBubblel(true, "", () => OpenLetter(item, cat));
    }

    static void ShowThings(PetCatItem item, PetCatInfo cat)
    {
        item.UpdateFood(PetConfigInfo.OfGame.FindFoodConfig(cat.foodInfo.id) is { } food ? "item/food_" + food.iconIndex : "item/food_0_empty", cat.food);
        if (PetConfigInfo.OfGame.FindToyConfig(cat.toyInfo.id) is { } toy) item.ShowToy(toy.iconIndex); else item.HideToy();
        item.UpdateEmotion(cat.emotion);
    }

    /// <summary>What the home has grown into, and what comes next.</summary>
    void ShowHome(bool isNew)
    {
        var info = Player.petInfo;
        int growth = (int)MathF.Round(shownGrowth = info.homeGrowthValue), next = PetConfigInfo.OfGame.GetHomeNextLevelXP(info.homeLevel);
        (homeLevelText.Text, homeGrowthValueText.Text, homeProgressText.Text) = ("Lv" + Numbers.Of(info.homeLevel + 1), Numbers.Of(growth), $"{Numbers.Of(growth)}/{Numbers.Of(next)}");
        (homeFill.Fill, homeTipsText.Text) = (Math.Clamp((float)growth / next, 0, 1), PetConfigInfo.OfGame.GetHomeTips(growth) ?? "");
        walls.Show(info, isNew);
    }

    void FillAvatar(Node row, int i)
    {
        var cat = home.Cats[i];
        int books = home.AffordableBooks(cat);
        row.Find<Widget>("avatarImg").Look = "avatar/pet_" + cat.id;
        row.Find<Widget>("levelText").Text = Numbers.Of(cat.level + 1);
        row.Find("redDot").Visible = books > 0;
        row.Find<Widget>("upgradeText").Text = Numbers.Of(books);
    }

    /// <summary>Goldfish have come or gone: other books can be paid.</summary>
    public void UpdateCatAvatarItem() => catAvatars.Refresh();

    // ---- what the player does

    void ShowWishes(PetCatItem item, PetCatInfo cat)
    {
        App.Sound.Play(home.IsAtHome(cat) ? "pethome/purr" : "ui/CommonButtonClick");
        OnHideAllCatGrowthBar();
        item.ShowGrowthValueAndButton();
        catMask.Visible = true;
        petInfoView.Show(PetConfigInfo.OfGame.FindCatConfig(cat.id)!, cat.level + 1,
            CatState.Of(cat, PetConfigInfo.OfGame.FindFoodConfig(cat.foodInfo.id), catMoneyStateRefreshTime, DateTimeUtil.GetSecondsTimestamp(), Random.Shared));
    }

    public void OnHideAllCatGrowthBar()
    {
        foreach (var item in petCatItems) item.HideGrowthValueAndButton();
        catMask.Visible = info.Visible = false;
    }

    void Feed(PetCatItem item, PetCatInfo cat, int food)
    {
        if (!IsPaid(home.Feed(cat, PetConfigInfo.OfGame.FindFoodConfig(food)!), foodView)) return;
        ShowThings(item, cat);
        Answer(item, "pethome/eat");
    }

    /// <summary>She is glad first, and then she plays.</summary>
    void Play(PetCatItem item, PetCatInfo cat, int toy)
    {
        if (!IsPaid(home.Play(cat, PetConfigInfo.OfGame.FindToyConfig(toy)!), toyView)) return;
        OnHideAllCatGrowthBar();
        App.Calls.After(item.Node, Answer(item, "pethome/meow_1"), () => ShowThings(item, cat));
    }

    /// <returns>the seconds that it takes</returns>
    float Answer(PetCatItem item, string voice)
    {
        float takes = item.PlayAnim(answers[Random.Shared.Next(answers.Length)]);
        if (takes > 0) App.Sound.Play(voice);
        return takes;
    }

    void Give(PetCatItem item, PetCatInfo cat, int amount)
    {
        if (IsPaid(home.GivePocketMoney(cat, amount), pocketMoneyView)) item.UpdatePocketMoney(cat.money);
    }

    bool IsPaid(bool isPaid, Panel window)
    {
        if (!isPaid)
        {
            Say("银鱼干不足");
            return false;
        }
        GUISoundManager.Instance?.PlayPurchaseSound();
        UpdatePetData(false);
        window.Close();
        return true;
    }

    void ShowBooks(PetCatInfo cat) => studyView.Show(NameOf(cat), cat);

    public void OnBuyBook(PetCatInfo cat, int bookIndex)
    {
        int level = cat.level;
        if (!home.Study(cat, bookIndex))
        {
            Say("金鱼干不足");
            return;
        }
        UpdatePetData(false);
        if (cat.level > level) GUISoundManager.Instance?.PlayStarIncreaseSound(); else GUISoundManager.Instance?.PlayPurchaseSound();
        studyView.UpdateStudyInfo(cat);
        if (home.Cats.IndexOf(cat) is var i && i < petCatItems.Length) petCatItems[i].UpdateLevel(cat);
        UpdateCatAvatarItem();
    }

    void ShowBoard()
    {
        var board = Of<CardDiceManager>(Scene);
        board.OnCompleteDraw = UpdateCatAvatarItem;
        board.Open();
    }

    void OpenLetter(PetCatItem item, PetCatInfo cat)
    {
        if (home.OpenLetter(cat) is not { } story) return;
        App.Sound.Play("pethome/meow_2");
        item.HideChatbox();
        item.UpdateEmotion(cat.emotion);
        item.UpdatePocketMoney(cat.money);
        Of<MeowFriendCircleView>(Scene).ShowCatOutingEvent(PetStory.Of(story, Player.UserName, Player.Avatar, story.timeStamp)! with { Find = story.collectionValue > 0 ? CollectionConfig.OfGame.Find(story.collectionCode) : null });
    }

    static string NameOf(PetCatInfo cat) => MenuManager.Localization(PetConfigInfo.OfGame.FindCatConfig(cat.id)!.name);

    // ---- clocks

    protected override void OnUpdate(float time)
    {
        foreach (var balance in balances) balance.Update(time);
        // New furniture comes when the player looks at his room again.
        if (shownGrowth != Player.petInfo.homeGrowthValue && !studyView.IsOpen) ShowHome(isNew: true);
        if ((showChatBubblelInterval -= time) <= 0) Chat();
        bool passes = Passes(ref updateFoodInterval, time, Minute, home.FoodStep) | Passes(ref updateToyInterval, time, Minute, home.ToyStep) | Passes(ref updateNatureEmotionInterval, time, 30 * Minute, home.MoodStep);
        if (!passes) return;
        for (int i = 0; i < Math.Min(petCatItems.Length, home.Cats.Count); i++) ShowThings(petCatItems[i], home.Cats[i]);
    }

    static bool Passes(ref float interval, float time, float whole, Action step)
    {
        if ((interval -= time) > 0) return false;
        interval = whole;
        step();
        return true;
    }

    /// <summary>Each cat says something in her turn, or keeps to herself.</summary>
    void Chat()
    {
        showChatBubblelInterval = Random.Shared.Next(30, 50);
        float wait = 0;
        for (int i = 0; i < Math.Min(petCatItems.Length, home.Cats.Count); i++)
        {
            var (item, cat) = (petCatItems[i], home.Cats[i]);
            App.Calls.After(Widgets, wait += Random.Shared.Next(1000, 2000) / 1000f, () => item.ShowChatBubblel(false, PetConfigInfo.OfGame.GetChatBubblelContent(cat, Random.Shared)));
        }
    }
}
