namespace Velmora.Client.PetHome;

/// <summary>
/// The pet home: a room and its cats. The page sends all changes to the server as player actions, see
/// <see cref="PetHomeRules"/>, and shows the results. Once a minute, it asks the server what has changed over time.
/// </summary>
public sealed class PetView()
    : Panel("pethome", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    const float UpdateInterval = 60, RiseTime = 2, CelebrationTime = 2.6f;

    /// <summary>Covers the room while a cat's wishes are visible. A tap on it hides them.</summary>
    [Id] readonly Widget catMask = null!;
    [Id] readonly Widget goldFishText = null!, silverFishText = null!, diamondText = null!,
        diceBtn = null!, feedBtn = null!, bookBtn = null!;
    [Id("petCatItem")] readonly Node[] catNodes = null!;
    [Id] readonly ScrollList catAvatars = null!;
    [Id("petInfoView")] readonly Node infoNode = null!;

    PetCatItem[] petCatItems = [];
    PetCare[] cats = [];
    CountingLabel[] balances = [];
    PetRoom room = null!;
    PetInfoView petInfoView = null!;

    /// <summary>Seconds until the cats speak the next time.</summary>
    float showChatBubblelInterval;
    float secondsUntilUpdate;

    /// <summary>Whether an action is in progress.</summary>
    bool isBusy;

    static UserManager Player => UserManager.Instance;

    internal PetFoodView foodView { get; private set; } = null!;
    internal PetToyView toyView { get; private set; } = null!;
    internal PetStudyView studyView { get; private set; } = null!;
    internal PetPocketMoneyView pocketMoneyView { get; private set; } = null!;

    protected override void OnCreate()
    {
        room = Widgets.Attach(new PetRoom());
        petCatItems = [.. catNodes.Select(static place => place.Attach(new PetCatItem()))];
        foodView = AddWindow("foodView", new PetFoodView());
        toyView = AddWindow("toyView", new PetToyView());
        studyView = AddWindow("studyView", new PetStudyView());
        pocketMoneyView = AddWindow("pocketMoneyView", new PetPocketMoneyView());
        petInfoView = infoNode.Attach(new PetInfoView());
        studyView.onBuyClick = OnBuyBook;
        balances = [new(goldFishText, static () => Player.petInfo.goldfish),
            new(silverFishText, static () => Player.petInfo.silverfish),
            new(diamondText, static () => Player.petInfo.diamond)];
        catAvatars.Bind = FillAvatar;
        catAvatars.OnTap(i => studyView.Show(NameOf(Player.petInfo.Cats[i]), Player.petInfo.Cats[i]));
        catMask.Clicked += OnHideAllCatGrowthBar;
        // The mask covers the page's back button, so Esc must press the mask.
        catMask.Attach(new KeyShortcut { Cover = infoNode });
        diceBtn.Clicked += ShowBoard;
        feedBtn.Clicked += () => GetOrCreate<MeowFriendCircleView>(Scene).Open();
        bookBtn.Clicked += () => GetOrCreate<CollectionView>(Scene).Open();
    }

    // ---- opening

    public override void Open()
    {
        if (TapDataStorage.Instance.GetOwn(PetInfo.Class) != null) base.Open();
        else ShowToast(ErrorTexts.NoConnection);
    }

    /// <summary>Shows the last known state of the home, and updates it as soon as the server has responded.</summary>
    protected override void OnShow()
    {
        foreach (var balance in balances) balance.ShowAtOnce();
        GetOrCreate<CollectionView>(Scene);                 // creates the page now, so that it opens without a delay
        room.Show(Player.petInfo, isAnimated: false);
        OnHideAllCatGrowthBar();
        ShowCats();
        UpdateHome(isEntering: true);
    }

    async void UpdateHome(bool isEntering)
    {
        secondsUntilUpdate = UpdateInterval;
        var (outcome, diamonds) = await TapDataStorage.Instance.Execute(new UpdatePetHome(isEntering));
        if (outcome != Outcome.Done || !IsOpen) return;
        if (isEntering) ShowCats();
        else foreach (var cat in cats) cat.ShowNeeds();
        ShowDiamonds(diamonds);
    }

    /// <summary>Shows the cats that are at home. Cats come and go only when the player enters the home.</summary>
    void ShowCats()
    {
        long entryTime = DateTimeUtil.GetSecondsTimestamp();
        var catInfos = Player.petInfo.Cats;
        for (int i = catInfos.Count; i < petCatItems.Length; i++) petCatItems[i].Hide();
        cats = [.. petCatItems.Zip(catInfos, (item, cat) => new PetCare(this, item, cat))];
        foreach (var cat in cats) cat.Show(entryTime);
        catAvatars.Count = catInfos.Count;
        UpdateCatAvatarItem();
    }

    // ---- all cats

    internal string NameOf(PetCatInfo cat) =>
        MenuManager.Localization(PetConfigInfo.OfGame.FindCatConfig(cat.id)!.name);

    void FillAvatar(Node row, int i)
    {
        var cat = Player.petInfo.Cats[i];
        int books = PetHomeRules.AffordableBooks(cat, Player.petInfo.goldfish);
        row.Find<Widget>("avatarImg").Look = "avatar/pet_" + cat.id;
        row.Find<Widget>("levelText").Text = Numbers.Format(cat.level + 1);
        row.Find("redDot").Visible = books > 0;
        row.Find<Widget>("upgradeText").Text = Numbers.Format(books);
    }

    /// <summary>Updates the number of books that the player can afford.</summary>
    public void UpdateCatAvatarItem() => catAvatars.Refresh();

    internal void ShowInfo(PetCat cat, int level, CatState state)
    {
        catMask.Visible = true;
        petInfoView.Show(cat, level, state);
    }

    /// <summary>Hides the growth and the wishes of all cats.</summary>
    public void OnHideAllCatGrowthBar()
    {
        catMask.Visible = infoNode.Visible = false;
        foreach (var cat in cats) cat.HideWishes();
    }

    // ---- actions of the player

    /// <summary>
    /// Sends an action to the server, unless another one is in progress. If the player can't afford the action, a
    /// message says so, and nothing is sent.
    /// </summary>
    internal async Task<(bool IsDone, T? Result)> Execute<T>(PlayerAction<T> action, FailureTexts? texts = null)
    {
        if (isBusy) return default;
        var outcome = TapDataStorage.Instance.Preview(action).Outcome;
        var result = default(T);
        if (outcome != Outcome.InsufficientBalance)
        {
            isBusy = true;
            (outcome, result) = await LoadingOverlay.ShowWhile(Widgets, TapDataStorage.Instance.Execute(action));
            isBusy = false;
        }
        if (outcome == Outcome.Done) return (!IsDestroyed, result);
        ShowToast(outcome.GetFailureText(texts ?? FailureTexts.PetHome));
        if (outcome == Outcome.AlreadyDone && IsOpen) ShowCats();  // the player has changed something on another device
        // The server may have removed the item or changed its price. If so, the player needs an update.
        if (outcome == Outcome.Refused) _ = Cloud.RunAndLogErrors(() => VersionCheck.ShowUpdateRequired(Scene));
        return default;
    }

    /// <summary>Buys something for a cat, and closes the window that offered it.</summary>
    internal async Task<(bool IsDone, T? Result)> Buy<T>(PlayerAction<T> action, Panel window)
    {
        var result = await Execute(action);
        if (!result.IsDone) return result;
        GUISoundManager.Instance?.PlayPurchaseSound();
        window.Widgets.Visible = false;
        return result;
    }

    public async void OnBuyBook(PetCatInfo cat, int bookIndex)
    {
        var (isDone, diamonds) =
            await Execute(new ReadBook(cat.id, cat.level, bookIndex, cat.bookStage[bookIndex]), FailureTexts.PetBook);
        if (IsDestroyed || Player.petInfo.Cats.Find(pet => pet.id == cat.id) is not { } updatedCat) return;
        studyView.UpdateStudyInfo(updatedCat);
        if (!isDone) return;
        if (diamonds > 0) Celebrate(updatedCat, diamonds);
        else GUISoundManager.Instance?.PlayPurchaseSound();
        foreach (var care in cats) care.ShowGrowth();
        UpdateCatAvatarItem();
    }

    /// <summary>Celebrates a cat's new level for a moment, above the books. A tap ends the celebration.</summary>
    void Celebrate(PetCatInfo cat, int diamonds)
    {
        GUISoundManager.Instance?.PlayStarIncreaseSound();
        App.Sound.Play("pethome/diamond");
        var celebration = (Widget)studyView.Widgets.Add(App.Screens.BuildPart("pethome", "levelGain"));
        celebration.Position = Vector2.Zero;
        celebration.Find("rays").Attach(new SlowRotation());
        var puppet = App.PuppetFiles.Get("puppets/pet_" + cat.id);
        PuppetNode.Replace(celebration.Find<Widget>("grown"), puppet, "cheers").ClipPlayer.Loops = true;
        celebration.Find<Widget>("newLevel").Text = PetTexts.Format("等级：{0}级", cat.level + 1);
        celebration.Find<Widget>("amount").Text = "+" + Numbers.Format(diamonds);
        celebration.Clicked += celebration.Destroy;
        App.Tweens.Run(celebration, CelebrationTime, t =>
        {
            celebration.Scale = Math.Min(1, .8f + 2 * t);
            celebration.Alpha = Math.Min(1, 8 * Math.Min(t, 1 - t));
        }, Screen.Motion.Ease.Linear, onEnd: celebration.Destroy);
    }

    void ShowBoard()
    {
        var board = GetOrCreate<CardDiceManager>(Scene);
        board.OnCompleteDraw = UpdateCatAvatarItem;
        board.Open();
    }

    /// <summary>Shows how many diamonds the cats' bowls have yielded.</summary>
    internal void ShowDiamonds(int diamonds)
    {
        if (diamonds == 0) return;
        var gain = catNodes[0].Add(App.Screens.BuildPart("pethome", "diamondGain"));
        gain.Find<Widget>("amount").Text = "+" + Numbers.Format(diamonds);
        App.Sound.Play("pethome/diamond");
        App.Tweens.Run(gain, RiseTime,
            t => (gain.Position, gain.Alpha) = (new(0, 60 - 260 * t), Math.Min(1, 4 * (1 - t))), onEnd: gain.Destroy);
    }

    // ---- timers

    protected override void OnUpdate(float time)
    {
        foreach (var balance in balances) balance.Update(time);
        // New furniture appears only when the player sees the room again.
        if (!studyView.IsOpen) room.Show(Player.petInfo, isAnimated: true);
        showChatBubblelInterval -= time;
        if (showChatBubblelInterval <= 0) Chat();
        secondsUntilUpdate -= time;
        if (secondsUntilUpdate <= 0) UpdateHome(isEntering: false);
    }

    /// <summary>Lets the cats speak one after the other. Some of them stay silent.</summary>
    void Chat()
    {
        showChatBubblelInterval = Random.Shared.Next(30, 50);
        float wait = 0;
        foreach (var cat in cats)
        {
            wait += Random.Shared.Next(1000, 2000) / 1000f;
            App.Scheduler.After(Widgets, wait, cat.Chat);
        }
    }
}
