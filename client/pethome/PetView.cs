namespace Velmora.Client.PetHome;

/// <summary>
/// A room and its cats. All that happens here are the rules of <see cref="Household"/>; this shows them, runs their clocks while
/// the player is in, and saves.
/// </summary>
public sealed class PetView() : Panel("pethome", opens: static sounds => sounds.PlayCommonButtonClick(), closes: static sounds => sounds.PlayCommonButtonClick())
{
    const float Minute = 60, Rising = 2, Celebrating = 2.6f;

    [Id] readonly Widget catMask = null!, goldFishText = null!, silverFishText = null!, diamondText = null!, diceBtn = null!, feedBtn = null!, bookBtn = null!;
    [Id("petCatItem")] readonly Node[] places = null!;
    [Id] readonly Rows catAvatars = null!;
    [Id("petInfoView")] readonly Node info = null!;

    PetCatItem[] petCatItems = [];
    PetCare[] cats = [];
    CountingLabel[] balances = [];
    PetRoom room = null!;
    PetInfoView petInfoView = null!;
    Household home = null!;
    string owner = "";
    float showChatBubblelInterval, updateFoodInterval, updateToyInterval, updateNatureEmotionInterval;
    bool isIn;

    static UserManager Player => UserManager.Instance;

    internal PetFoodView foodView { get; private set; } = null!;
    internal PetToyView toyView { get; private set; } = null!;
    internal PetStudyView studyView { get; private set; } = null!;
    internal PetPocketMoneyView pocketMoneyView { get; private set; } = null!;

    protected override void OnCreate()
    {
        room = Widgets.Attach(new PetRoom());
        petCatItems = [.. places.Select(static place => place.Attach(new PetCatItem()))];
        (foodView, toyView) = (Inside("foodView", new PetFoodView()), Inside("toyView", new PetToyView()));
        (studyView, pocketMoneyView) = (Inside("studyView", new PetStudyView()), Inside("pocketMoneyView", new PetPocketMoneyView()));
        petInfoView = info.Attach(new PetInfoView());
        studyView.onBuyClick = OnBuyBook;
        balances = [new(goldFishText, static () => Player.petInfo.goldfish), new(silverFishText, static () => Player.petInfo.silverfish), new(diamondText, static () => Player.petInfo.diamond)];
        catAvatars.Bind = FillAvatar;
        catAvatars.OnTap(i => studyView.Show(NameOf(home.Cats[i]), home.Cats[i]));
        catMask.Clicked += OnHideAllCatGrowthBar;
        diceBtn.Clicked += ShowBoard;
        feedBtn.Clicked += () => Of<MeowFriendCircleView>(Scene).Open();
        bookBtn.Clicked += () => Of<CollectionView>(Scene).Open();
    }

    // ---- coming and going

    /// <summary>A home that hasn't been read yet would be saved as an empty one, or as it was before he signed out.</summary>
    public override void Open()
    {
        if (Player.petInfo.IsRead()) base.Open();
        else Say("服务器繁忙，请稍后再试");
    }

    protected override void OnShow()
    {
        (isIn, home, owner) = (true, new(Player.petInfo), Player.ObjectId);
        foreach (var balance in balances) balance.Jump();
        GiveDiamonds(home.Refresh);
        (updateFoodInterval, updateToyInterval, updateNatureEmotionInterval) = (Minute, Minute, 30 * Minute);
        Of<CollectionView>(Scene);                                  // shows what was there when he first came in
        for (int i = home.Cats.Count; i < petCatItems.Length; i++) petCatItems[i].Hide();
        cats = [.. petCatItems.Zip(home.Cats, (item, cat) => new PetCare(this, item, home, cat))];
        foreach (var cat in cats) cat.Show();
        catMask.Visible = info.Visible = false;
        catAvatars.Count = home.Cats.Count;
        UpdateCatAvatarItem();
        room.Show(Player.petInfo, isNew: false);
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
        Player.petInfo.KeepOnDevice(App.Preferences, owner);
    }

    // ---- what belongs to all cats

    internal string NameOf(PetCatInfo cat) => MenuManager.Localization(home.Config.FindCatConfig(cat.id)!.name);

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

    internal void ShowInfo(PetCat who, int level, CatState state)
    {
        catMask.Visible = true;
        petInfoView.Show(who, level, state);
    }

    public void OnHideAllCatGrowthBar()
    {
        catMask.Visible = info.Visible = false;
        foreach (var cat in cats) cat.HideWishes();
    }

    /// <summary>Something for a cat was bought in this window, or the player has too little for it.</summary>
    internal bool Pays(bool isPaid, Panel window)
    {
        if (!isPaid)
        {
            Say("银鱼干不足");
            return false;
        }
        GUISoundManager.Instance?.PlayPurchaseSound();
        UpdatePetData(false);
        window.Widgets.Visible = false;
        return true;
    }

    public void OnBuyBook(PetCatInfo cat, int bookIndex)
    {
        int level = cat.level, diamonds = Player.petInfo.diamond;
        if (!home.Study(cat, bookIndex))
        {
            Say("金鱼干不足");
            return;
        }
        if (cat.level > level) Celebrate(cat, Player.petInfo.diamond - diamonds); else GUISoundManager.Instance?.PlayPurchaseSound();
        UpdatePetData(false);
        studyView.UpdateStudyInfo(cat);
        foreach (var one in cats) one.ShowGrowth();
        UpdateCatAvatarItem();
    }

    /// <summary>She has grown: for a moment that takes the place of her books. A tap ends it.</summary>
    void Celebrate(PetCatInfo cat, int diamonds)
    {
        GUISoundManager.Instance?.PlayStarIncreaseSound();
        App.Sound.Play("pethome/diamond");
        var moment = (Widget)studyView.Widgets.Add(App.Screens.Part("pethome", "levelGain"));
        moment.At = Vector2.Zero;
        moment.Find("rays").Attach(new Turning());
        moment.Find<Widget>("grown").Look = $"cat/pet_{cat.id}:cheers:16";
        moment.Find<Widget>("newLevel").Text = PetTexts.Filled("等级：{0}级", cat.level + 1);
        moment.Find<Widget>("amount").Text = "+" + Numbers.Of(diamonds);
        moment.Clicked += moment.Destroy;
        App.Tweens.Run(moment, Celebrating, t => (moment.Scale, moment.Alpha) = (Math.Min(1, .8f + 2 * t), Math.Min(1, 8 * Math.Min(t, 1 - t))), Screen.Motion.Ease.Linear, then: moment.Destroy);
    }

    void ShowBoard()
    {
        var board = Of<CardDiceManager>(Scene);
        board.OnCompleteDraw = UpdateCatAvatarItem;
        board.Open();
    }

    /// <summary>What bowls bring rises before the player's eyes.</summary>
    void GiveDiamonds(Action step)
    {
        int before = Player.petInfo.diamond;
        step();
        if (Player.petInfo.diamond <= before) return;
        var gain = places[0].Add(App.Screens.Part("pethome", "diamondGain"));
        gain.Find<Widget>("amount").Text = "+" + Numbers.Of(Player.petInfo.diamond - before);
        App.Sound.Play("pethome/diamond");
        App.Tweens.Run(gain, Rising, t => (gain.At, gain.Alpha) = (new(0, 60 - 260 * t), Math.Min(1, 4 * (1 - t))), then: gain.Destroy);
    }

    // ---- clocks

    protected override void OnUpdate(float time)
    {
        foreach (var balance in balances) balance.Update(time);
        if (!studyView.IsOpen) room.Show(Player.petInfo, isNew: true);           // when he looks at his room again
        if ((showChatBubblelInterval -= time) <= 0) Chat();
        if (!(Passes(ref updateFoodInterval, time, Minute) | Passes(ref updateToyInterval, time, Minute) | Passes(ref updateNatureEmotionInterval, time, 30 * Minute))) return;
        GiveDiamonds(home.FoodStep);
        home.ToyStep();
        if (updateNatureEmotionInterval == 30 * Minute) home.MoodStep();
        foreach (var cat in cats) cat.ShowThings();
    }

    static bool Passes(ref float interval, float time, float whole)
    {
        if ((interval -= time) > 0) return false;
        interval = whole;
        return true;
    }

    /// <summary>Each cat says something in her turn, or keeps to herself.</summary>
    void Chat()
    {
        showChatBubblelInterval = Random.Shared.Next(30, 50);
        float wait = 0;
        foreach (var cat in cats) App.Calls.After(Widgets, wait += Random.Shared.Next(1000, 2000) / 1000f, cat.Chat);
    }
}
