namespace Velmora.Client.PetHome;

/// <summary>
/// A room and its cats. What happens here are deeds, see <see cref="Household"/>: this asks for them, and shows what has come of
/// them. While the player is in, it looks once a minute how time has passed.
/// </summary>
public sealed class PetView()
    : Panel("pethome", opens: static sounds => sounds.PlayCommonButtonClick(), closes: static sounds => sounds.PlayCommonButtonClick())
{
    const float Minute = 60, Rising = 2, Celebrating = 2.6f;

    [Id] readonly Widget catMask = null!, goldFishText = null!, silverFishText = null!, diamondText = null!, diceBtn = null!, feedBtn = null!, bookBtn = null!;
    [Id("petCatItem")] readonly Node[] places = null!;
    [Id] readonly ScrollList catAvatars = null!;
    [Id("petInfoView")] readonly Node info = null!;

    PetCatItem[] petCatItems = [];
    PetCare[] cats = [];
    CountingLabel[] balances = [];
    PetRoom room = null!;
    PetInfoView petInfoView = null!;
    float showChatBubblelInterval, untilLook;
    bool isBusy;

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
        balances = [new(goldFishText, static () => Player.petInfo.goldfish), new(silverFishText, static () => Player.petInfo.silverfish),
            new(diamondText, static () => Player.petInfo.diamond)];
        catAvatars.Bind = FillAvatar;
        catAvatars.OnTap(i => studyView.Show(NameOf(Player.petInfo.Cats[i]), Player.petInfo.Cats[i]));
        catMask.Clicked += OnHideAllCatGrowthBar;
        catMask.Attach(new WayOut { Over = info });                 // it lies over the way home
        diceBtn.Clicked += ShowBoard;
        feedBtn.Clicked += () => Of<MeowFriendCircleView>(Scene).Open();
        bookBtn.Clicked += () => Of<CollectionView>(Scene).Open();
    }

    // ---- coming and going

    public override void Open()
    {
        if (TapDataStorage.Instance.Own(PetInfo.Class) != null) base.Open();
        else Say(Reason.NoLine);
    }

    /// <summary>All is as he left it, and a moment later as it is by now.</summary>
    protected override void OnShow()
    {
        foreach (var balance in balances) balance.Jump();
        Of<CollectionView>(Scene);                                  // built by the time he wants to see it
        room.Show(Player.petInfo, isNew: false);
        OnHideAllCatGrowthBar();
        Meet();
        LookIn(enters: true);
    }

    async void LookIn(bool enters)
    {
        untilLook = Minute;
        var (outcome, came) = await TapDataStorage.Instance.Do(new LookIn(enters));
        if (outcome != Outcome.Done || !IsOpen) return;
        if (enters) Meet();
        else foreach (var cat in cats) cat.ShowThings();
        ShowDiamonds(came);
    }

    /// <summary>Who is at home now, and how they are. Until he comes in again nobody comes or goes.</summary>
    void Meet()
    {
        long since = DateTimeUtil.GetSecondsTimestamp();
        var all = Player.petInfo.Cats;
        for (int i = all.Count; i < petCatItems.Length; i++) petCatItems[i].Hide();
        cats = [.. petCatItems.Zip(all, (item, cat) => new PetCare(this, item, cat))];
        foreach (var cat in cats) cat.Show(since);
        catAvatars.Count = all.Count;
        UpdateCatAvatarItem();
    }

    // ---- what belongs to all cats

    internal string NameOf(PetCatInfo cat) => MenuManager.Localization(PetConfigInfo.OfGame.FindCatConfig(cat.id)!.name);

    void FillAvatar(Node row, int i)
    {
        var cat = Player.petInfo.Cats[i];
        int books = Household.AffordableBooks(cat, Player.petInfo.goldfish);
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

    // ---- what the player does

    /// <summary>One thing after the other. What he can't pay he hears at once; the server is asked for all else.</summary>
    internal async Task<(bool IsDone, T? Got)> Do<T>(Deed<T> deed, Wanted? what = null)
    {
        if (isBusy) return default;
        var (outcome, got) = (TapDataStorage.Instance.Try(deed).Outcome, default(T));
        if (outcome != Outcome.TooLittle)
        {
            isBusy = true;
            (outcome, got) = await Waiting.For(Widgets, TapDataStorage.Instance.Do(deed));
            isBusy = false;
        }
        if (outcome == Outcome.Done) return (!IsDestroyed, got);
        Say(outcome.Why(what ?? Wanted.AtHome));
        if (outcome == Outcome.Already && IsOpen) Meet();               // he was here with another device
        if (outcome == Outcome.Failed) _ = Cloud.Alone(() => AccessGate.TellToUpdate(Scene));       // what this game sells may be gone, or dearer
        return default;
    }

    /// <summary>Something for a cat, from a window that has done its work then.</summary>
    internal async Task<(bool IsDone, T? Got)> Buy<T>(Deed<T> deed, Panel window)
    {
        var done = await Do(deed);
        if (!done.IsDone) return done;
        GUISoundManager.Instance?.PlayPurchaseSound();
        window.Widgets.Visible = false;
        return done;
    }

    public async void OnBuyBook(PetCatInfo cat, int bookIndex)
    {
        var (isDone, diamonds) = await Do(new ReadBook(cat.id, cat.level, bookIndex, cat.bookStage[bookIndex]), Wanted.Book);
        if (IsDestroyed || Player.petInfo.Cats.Find(one => one.id == cat.id) is not { } now) return;
        studyView.UpdateStudyInfo(now);
        if (!isDone) return;
        if (diamonds > 0) Celebrate(now, diamonds);
        else GUISoundManager.Instance?.PlayPurchaseSound();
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
        Figure.InPlaceOf(moment.Find<Widget>("grown"), App.Looks.Get("puppets/pet_" + cat.id), "cheers").Player.Loops = true;
        moment.Find<Widget>("newLevel").Text = PetTexts.Filled("等级：{0}级", cat.level + 1);
        moment.Find<Widget>("amount").Text = "+" + Numbers.Of(diamonds);
        moment.Clicked += moment.Destroy;
        App.Tweens.Run(moment, Celebrating, t => (moment.Scale, moment.Alpha) = (Math.Min(1, .8f + 2 * t), Math.Min(1, 8 * Math.Min(t, 1 - t))),
            Screen.Motion.Ease.Linear, then: moment.Destroy);
    }

    void ShowBoard()
    {
        var board = Of<CardDiceManager>(Scene);
        board.OnCompleteDraw = UpdateCatAvatarItem;
        board.Open();
    }

    /// <summary>What bowls bring rises before the player's eyes.</summary>
    internal void ShowDiamonds(int came)
    {
        if (came == 0) return;
        var gain = places[0].Add(App.Screens.Part("pethome", "diamondGain"));
        gain.Find<Widget>("amount").Text = "+" + Numbers.Of(came);
        App.Sound.Play("pethome/diamond");
        App.Tweens.Run(gain, Rising, t => (gain.At, gain.Alpha) = (new(0, 60 - 260 * t), Math.Min(1, 4 * (1 - t))), then: gain.Destroy);
    }

    // ---- clocks

    protected override void OnUpdate(float time)
    {
        foreach (var balance in balances) balance.Update(time);
        if (!studyView.IsOpen) room.Show(Player.petInfo, isNew: true);           // when he looks at his room again
        if ((showChatBubblelInterval -= time) <= 0) Chat();
        if ((untilLook -= time) <= 0) LookIn(enters: false);
    }

    /// <summary>Each cat says something in her turn, or keeps to herself.</summary>
    void Chat()
    {
        showChatBubblelInterval = Random.Shared.Next(30, 50);
        float wait = 0;
        foreach (var cat in cats) App.Calls.After(Widgets, wait += Random.Shared.Next(1000, 2000) / 1000f, cat.Chat);
    }
}
