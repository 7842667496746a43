using Velmora.Screen.Motion;

namespace Velmora.Client.PetHome;

/// <summary>A cat in the room: she breathes, answers, says things, and behind a tap are her growth and her wishes.</summary>
public sealed class PetCatItem : Component
{
    const float BubbleStays = 4, Fading = .2f;
    const int Low = 30;
    const float Rocking = 4;

    /// <summary>Where a toy lies from her place, y upwards, and how large it is, by its picture.</summary>
    static readonly Vector2[] toyPos = [new(0, -100), new(0, -100), new(5, -70), new(-2, -55), new(-2, -85)];
    static readonly float[] toySizes = [30, 35, 40, 39, 33];

    /// <summary>The size of a toy's picture as it was drawn.</summary>
    const float WholeToy = 36;

    /// <summary>The bowl makes room for a toy, and a tap on her is a tap on the toy's picture.</summary>
    static readonly Vector2 besideToy = new(-150, -70), atToy = new(52, 180);
    static readonly Color orangeColor = new(246, 184, 64);

    [Id] readonly Widget cat = null!, catBtn = null!, catToy = null!, catFood = null!, catFoodIconImg = null!,
        catFoodValueText = null!, chatbox = null!, words = null!, chatboxEmailBtn = null!;
    [Id] readonly Widget levelText = null!, growthValueText = null!, emotionText = null!, pocketMoneyText = null!,
        foodBtn = null!, toyBtn = null!, pocketMoneyBtn = null!, studyBtn = null!;
    [Id] readonly Widget[] progressbars = null!;
    [Id] readonly Node chatboxContentText = null!, growthBar = null!;

    Figure figure = null!;
    Vector2 bowlPlace, catPlace;
    Color plain;
    float playing;
    Action? onEmailClick;

    public bool IsAtHome { get; private set; }
    public bool IsShowingWishes { get; private set; }

    /// <summary>What taps on her and on her wishes do.</summary>
    public Action? onCat { get; set; }
    public Action? onFood { get; set; }
    public Action? onToy { get; set; }
    public Action? onPocketMoney { get; set; }
    public Action? onStudy { get; set; }

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        chatbox.Visible = false;
        (bowlPlace, catPlace, plain) = (catFood.At, catBtn.At, emotionText.Style.Colour);
        figure = Figure.InPlaceOf(cat, App.Looks.Get("puppets/pet_0"));
        figure.Player.Ended += () => figure.Player.Play("idle", loops: true);
        catBtn.Clicked += () => onCat?.Invoke();
        foodBtn.Clicked += () => onFood?.Invoke();
        catFood.Clicked += () => onFood?.Invoke();
        toyBtn.Clicked += () => onToy?.Invoke();
        pocketMoneyBtn.Clicked += () => onPocketMoney?.Invoke();
        studyBtn.Clicked += () => onStudy?.Invoke();
        chatboxEmailBtn.Clicked += () => onEmailClick?.Invoke();
    }

    public void Show(bool isAtHome, PetCatInfo info)
    {
        IsAtHome = isAtHome;
        figure.Player.Look = App.Looks.Get("puppets/pet_" + info.id);
        UpdateLevel(info);
        UpdateEmotion(info.emotion);
        UpdatePocketMoney(info.money);
        ShowFigure();
        Node.Visible = true;
    }

    public void Hide() => Node.Visible = false;

    // ---- what she has

    /// <summary>Growth in four bars, a quarter of the level each.</summary>
    public void UpdateLevel(PetCatInfo info)
    {
        int next = PetConfigInfo.GetCatNextLevelXP(info.level), quarter = next / 4;
        float growth = PetConfigInfo.IsGrownUp(info.level) ? next : info.growthValue;
        levelText.Text = "lv" + Numbers.Of(info.level + 1);
        growthValueText.Text = $"{Numbers.Of((int)MathF.Round(growth))}/{Numbers.Of(next)}";
        for (int i = 0; i < progressbars.Length; i++) progressbars[i].Fill = Math.Clamp((growth - i * quarter) / (next * .25f), 0, 1);
    }

    public void UpdateEmotion(int mood)
    {
        mood = Math.Clamp(mood, 0, 100);
        emotionText.Text = Numbers.Of(mood);
        Warn(emotionText, mood);
    }

    public void UpdatePocketMoney(int money) => pocketMoneyText.Text = Numbers.Of(money);

    public void UpdateFood(string icon, int food)
    {
        (catFoodIconImg.Look, catFoodValueText.Text) = (icon, Numbers.Of(food) + "/100");
        Warn(catFoodValueText, food);
    }

    void Warn(Widget value, int amount) => value.Style = value.Style with { Colour = amount > Low ? plain : orangeColor };

    /// <summary>She plays: the toy's picture has her in it, and takes her place.</summary>
    public void ShowToy(int icon)
    {
        string look = "items/toy_" + icon;
        (catToy.Look, catToy.Size) = ("item/toy_" + icon, App.Art.Whole(look).Size * toySizes[icon] / WholeToy);
        catToy.At = Node.Size * (Vector2.One / 2 - catToy.Anchor) + new Vector2(toyPos[icon].X, -toyPos[icon].Y)
            + catToy.Size * (catToy.Pivot - Vector2.One / 2);
        (catToy.Visible, catFood.At, catBtn.At) = (true, bowlPlace + besideToy, catPlace + atToy);
        HideChatbox();
        ShowFigure();
    }

    /// <summary>She rocks with it.</summary>
    protected override void OnUpdate(float time)
    {
        if (catToy.Visible) catToy.Turn = Rocking * MathF.Sin((playing += time) * 1.6f);
    }

    /// <summary>Who has played here sits here.</summary>
    public void HideToy()
    {
        IsAtHome |= catToy.Visible;
        (catToy.Visible, catFood.At, catBtn.At) = (false, bowlPlace, catPlace);
        ShowFigure();
    }

    void ShowFigure()
    {
        figure.Visible = !catToy.Visible && (IsAtHome || IsShowingWishes);
        figure.Alpha = IsAtHome ? 1 : .5f;
    }

    // ---- what she says

    /// <param name="isShowEmail">she is back with a letter; that stays until it is opened</param>
    public void ShowChatBubblel(bool isShowEmail, string? content, Action? onEmailClick = null)
    {
        if (!isShowEmail && (string.IsNullOrEmpty(content) || chatbox.Visible || IsShowingWishes || !IsAtHome || catToy.Visible)) return;
        this.onEmailClick = onEmailClick;
        App.Calls.Cancel(chatbox);
        if (!isShowEmail)
        {
            words.Text = MenuManager.Localization(content!);
            App.Calls.After(chatbox, BubbleStays, HideChatbox);
        }
        (chatboxContentText.Visible, chatboxEmailBtn.Visible, chatbox.Visible) = (!isShowEmail, isShowEmail, true);
        App.Tweens.Run(chatbox, Fading, t => (chatbox.Scale, chatbox.Alpha) = (.8f + .2f * t, t), Ease.OutBack);
    }

    public void HideChatbox()
    {
        App.Calls.Cancel(chatbox);
        chatbox.Visible = false;
    }

    // ---- her growth and her wishes

    public void ShowGrowthValueAndButton() => ShowWishes(true);
    public void HideGrowthValueAndButton() => ShowWishes(false);

    void ShowWishes(bool isShown)
    {
        if (isShown) HideChatbox();
        IsShowingWishes = isShown;
        growthBar.Visible = foodBtn.Visible = toyBtn.Visible = pocketMoneyBtn.Visible = studyBtn.Visible = catFoodValueText.Visible = isShown;
        ShowFigure();
    }

    /// <summary>Once, then she breathes on.</summary>
    /// <returns>the seconds that it takes</returns>
    public float PlayAnim(string name) => figure.Visible && figure.Player.Play(name, loops: false) ? figure.Player.FrameCount / 30f : 0;

    public void StopAnim() => figure.Player.Play("idle", loops: true);
}
