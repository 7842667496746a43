using Velmora.Screen.Motion;

namespace Velmora.Client.PetHome;

/// <summary>A cat in the room. It breathes, reacts and speaks. A tap on the cat shows its growth and wishes.</summary>
public sealed class PetCatItem : Component
{
    const float BubbleTime = 4, FadeTime = .2f, FramesPerSecond = 30;

    /// <summary>Mood and food up to this value are shown in orange.</summary>
    const int MaxWarningValue = 30;

    /// <summary>
    /// For each toy, by its image: the animation of cat and toy, the offset of the toy (y downwards) and
    /// its scale. Toys beyond the end of the list use the last entry.
    /// </summary>
    static readonly (string Game, Vector2 Place, float Scale)[] toys =
        [("chase", new(-6, -7), .86f), ("scratch", new(-80, 7), .8f), ("bat", new(-20, -7), .72f),
            ("reach", new(54, -21), 1), ("bat", new(-20, -7), .76f)];

    /// <summary>How far the bowl moves to make room for a toy.</summary>
    static readonly Vector2 bowlOffset = new(-150, -70);
    static readonly Color orangeColor = new(246, 184, 64);

    [Id] readonly Widget cat = null!, catBtn = null!, catToy = null!, toyPicture = null!, catFood = null!,
        catFoodIconImg = null!, catFoodValueText = null!, chatbox = null!, words = null!, chatboxEmailBtn = null!;
    [Id] readonly Widget levelText = null!, growthValueText = null!, emotionText = null!, pocketMoneyText = null!,
        foodBtn = null!, toyBtn = null!, pocketMoneyBtn = null!, studyBtn = null!;
    [Id] readonly Widget[] progressbars = null!;
    [Id] readonly Node chatboxContentText = null!, growthBar = null!;

    PuppetNode figure = null!, toy = null!;
    Vector2 bowlPlace, toyPlace;
    Color plainColour;
    string loopAnimation = "idle";
    Action? onEmailClick;

    public bool IsAtHome { get; private set; }
    public bool IsShowingWishes { get; private set; }

    /// <summary>These actions run when the player taps the cat or one of its wishes.</summary>
    public Action? onCat { get; set; }
    public Action? onFood { get; set; }
    public Action? onToy { get; set; }
    public Action? onPocketMoney { get; set; }
    public Action? onStudy { get; set; }

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        chatbox.Visible = false;
        bowlPlace = catFood.Position;
        toyPlace = toyPicture.Position;
        plainColour = emotionText.Style.Colour;
        figure = PuppetNode.Replace(cat, App.PuppetFiles.Get("puppets/pet_0"));
        toy = PuppetNode.Replace(toyPicture, App.PuppetFiles.Get("items/toy_0"));
        figure.ClipPlayer.Ended += StopAnim;
        catBtn.Clicked += () => onCat?.Invoke();
        catToy.Clicked += () => onCat?.Invoke();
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
        figure.ClipPlayer.Puppet = App.PuppetFiles.Get("puppets/pet_" + info.id);
        UpdateLevel(info);
        UpdateEmotion(info.emotion);
        UpdatePocketMoney(info.money);
        ShowFigure();
        Node.Visible = true;
    }

    public void Hide() => Node.Visible = false;

    // ---- the cat's values

    /// <summary>Shows the growth in four bars, each for a quarter of the level.</summary>
    public void UpdateLevel(PetCatInfo info)
    {
        int neededXp = PetConfigInfo.GetCatNextLevelXP(info.level);
        float quarter = neededXp / 4f;
        float growth = PetConfigInfo.IsGrownUp(info.level) ? neededXp : info.growthValue;
        levelText.Text = Numbers.FormatLevel(info.level + 1);
        growthValueText.Text = $"{Numbers.Format((int)MathF.Round(growth))}/{Numbers.Format(neededXp)}";
        for (int i = 0; i < progressbars.Length; i++)
            progressbars[i].Fill = Math.Clamp((growth - i * quarter) / quarter, 0, 1);
    }

    public void UpdateEmotion(int mood)
    {
        mood = Math.Clamp(mood, 0, 100);
        emotionText.Text = Numbers.Format(mood);
        ColourLowValue(emotionText, mood);
    }

    public void UpdatePocketMoney(int money) => pocketMoneyText.Text = Numbers.Format(money);

    public void UpdateFood(string icon, int food)
    {
        catFoodIconImg.Look = icon;
        catFoodValueText.Text = $"{food}/{PetHomeRules.FullBowl}";
        ColourLowValue(catFoodValueText, food);
    }

    void ColourLowValue(Widget value, int amount) =>
        value.Style = value.Style with { Colour = amount > MaxWarningValue ? plainColour : orangeColor };

    /// <summary>Shows a toy, and the cat playing with it. A cat that plays is at home.</summary>
    public void ShowToy(int icon)
    {
        var puppet = App.PuppetFiles.Get("items/toy_" + icon);
        IsAtHome = true;
        ShowFigure();
        if (catToy.Visible && toy.ClipPlayer.Puppet == puppet) return;
        var (game, offset, scale) = toys[Math.Min(icon, toys.Length - 1)];
        loopAnimation = game;
        toy.ClipPlayer.Puppet = puppet;
        toy.Position = toyPlace + offset;
        toy.Size.Y = PuppetNode.DesignHeight * scale;
        catToy.Visible = true;
        catFood.Position = bowlPlace + bowlOffset;
        HideChatbox();
        StopAnim();
    }

    /// <summary>Removes the toy. The cat stays at home.</summary>
    public void HideToy()
    {
        if (!catToy.Visible) return;
        loopAnimation = "idle";
        IsAtHome = true;
        catToy.Visible = false;
        catFood.Position = bowlPlace;
        ShowFigure();
        StopAnim();
    }

    void ShowFigure()
    {
        figure.Visible = IsAtHome || IsShowingWishes;
        figure.Alpha = IsAtHome ? 1 : .5f;
    }

    // ---- speech

    /// <summary>
    /// Shows a speech bubble, either with a sentence, which disappears by itself, or with a letter. Sentences are
    /// skipped if another bubble or the wishes are visible, or if the cat isn't at home.
    /// </summary>
    /// <param name="isShowEmail">whether to show a letter, which stays until the player opens it</param>
    public void ShowChatBubblel(bool isShowEmail, string? content, Action? onEmailClick = null)
    {
        if (!isShowEmail && (string.IsNullOrEmpty(content) || chatbox.Visible || IsShowingWishes || !IsAtHome)) return;
        this.onEmailClick = onEmailClick;
        App.Scheduler.Cancel(chatbox);
        if (!isShowEmail)
        {
            words.Text = MenuManager.Localization(content!);
            App.Scheduler.After(chatbox, BubbleTime, HideChatbox);
        }
        chatboxContentText.Visible = !isShowEmail;
        chatboxEmailBtn.Visible = isShowEmail;
        chatbox.Visible = true;
        App.Tweens.Run(chatbox, FadeTime, t => (chatbox.Scale, chatbox.Alpha) = (.8f + .2f * t, t), Ease.OutBack);
    }

    public void HideChatbox()
    {
        App.Scheduler.Cancel(chatbox);
        chatbox.Visible = false;
    }

    // ---- growth and wishes

    public void ShowGrowthValueAndButton() => ShowWishes(true);
    public void HideGrowthValueAndButton() => ShowWishes(false);

    void ShowWishes(bool isShown)
    {
        if (isShown) HideChatbox();
        IsShowingWishes = isShown;
        growthBar.Visible = foodBtn.Visible = toyBtn.Visible = pocketMoneyBtn.Visible = studyBtn.Visible =
            catFoodValueText.Visible = isShown;
        ShowFigure();
    }

    /// <summary>Plays an animation once. Afterwards, the cat plays with its toy, or idles.</summary>
    /// <returns>duration in seconds</returns>
    public float PlayAnim(string name)
    {
        toy.ClipPlayer.IsPaused = true;
        if (!figure.Visible) return 0;
        bool isPlaying = figure.ClipPlayer.Play(name, loops: false);
        return isPlaying ? figure.ClipPlayer.FrameCount / FramesPerSecond : 0;
    }

    /// <summary>Ends an animation: the cat plays with its toy, or idles.</summary>
    public void StopAnim()
    {
        toy.ClipPlayer.IsPaused = false;
        figure.ClipPlayer.Play(loopAnimation, loops: true);
        toy.ClipPlayer.Play(loopAnimation);
    }
}
