using Velmora.Screen.Motion;

namespace Velmora.Client.PetHome;

/// <summary>
/// The panel with the dice board. A tap on its button rolls once, a long press rolls again and again. The die tumbles
/// until the server has responded. Then the marker, the card and the balances show the result one after the other.
/// </summary>
public sealed class CardDiceManager()
    : Panel("petboard", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    /// <summary>Seconds from the result of a roll until its card is face up.</summary>
    const float CardShownAfter = .4f;

    /// <summary>
    /// Seconds from the result of a roll until the strip of cards appears, if the player may draw another card.
    /// </summary>
    const float StripShownAfter = .5f;

    /// <summary>Seconds from the result of a roll until the next roll may begin.</summary>
    const float NextRollAfter = 1.2f;
    const float TumbleTime = .3f, HopTime = .06f, HopHeight = 26, CountTime = 1, BounceTime = .25f;

    // the texts with the player's balances
    [Id] readonly Widget diamondForView = null!, goldFishForView = null!, silverFishForView = null!;
    [Id("slot")] readonly Widget[] squareWidgets = null!;
    [Id] readonly Widget marker = null!, dice = null!, hintText = null!;

    /// <summary>The button that selects the stake, and the text on it.</summary>
    [Id] readonly Widget multipleButton = null!, multipleText = null!;
    [Id("card")] readonly Node cardNode = null!;
    [Id("diceButton")] readonly Node diceButtonNode = null!;
    [Id("sliderCardView")] readonly Node stripNode = null!;

    SliderCard card = null!;
    DiceButton diceButton = null!;

    /// <summary>The strip of moving cards.</summary>
    CardSliderManager sliderCardView = null!;
    CountingLabel[] fishLabels = [];
    NumberLabel diamondLabel = null!;
    ScaleFeedback hintTextFeedback = null!;
    Color plainHintColour;
    Vector2 markerOffset;

    /// <summary>What the card shows after the current roll.</summary>
    CardRarityEnum rarity;

    /// <summary>Whether a roll is in progress.</summary>
    bool isOpeningCard;

    /// <summary>Whether the dice are rolled automatically.</summary>
    bool isAutoOpen;

    /// <summary>Whether the strip of cards is visible.</summary>
    bool isDrawScroll;

    /// <summary>Whether the current press has ended automatic rolling.</summary>
    bool hasStoppedRolling;

    /// <summary>The number on the die; 0 until the server has responded.</summary>
    int die;

    /// <summary>The balances that the player sees. During a roll, they are older than the real ones.</summary>
    int goldfish, silverfish;

    static UserManager Player => UserManager.Instance;

    /// <summary>Called when the balances show what a roll or a drawn card has paid.</summary>
    public Action? OnCompleteDraw { get; set; }

    protected override void OnCreate()
    {
        Player.DiceMultiple = 1;
        card = cardNode.Attach(new SliderCard());
        diceButton = diceButtonNode.Attach(new DiceButton());
        sliderCardView = stripNode.Attach(new CardSliderManager { EndSlideAnimation = EndSlideAnimation });
        fishLabels = [new(goldFishForView, () => goldfish, CountTime),
            new(silverFishForView, () => silverfish, CountTime)];
        diamondLabel = new(diamondForView);
        hintTextFeedback = new(hintText);
        plainHintColour = hintText.Style.Colour;
        // The screen's table places the marker there.
        markerOffset = marker.Position - squareWidgets[11].Position;
        ((Widget)diceButtonNode).Touched += touch => { if (touch.Phase == TouchPhase.Down) StopOnTouch(); };
        var press = diceButtonNode.Attach(new InputHandler());
        press.onClick += OnClickDetected;
        press.onLongPress += OnLongPressDetected;
        multipleButton.Clicked += OnClickDiceMultiple;
    }

    protected override void OnShow()
    {
        (goldfish, silverfish) = (Player.petInfo.goldfish, Player.petInfo.silverfish);
        foreach (var label in fishLabels) label.ShowAtOnce();
        PutMarker(Player.CurrentDicePosition);
        ShowStake();
        CheckDrawCardAnimation();                                      // the player may have left before drawing a card
    }

    /// <summary>
    /// Updates the visible balances. During a roll, they stay unchanged until the card has shown the result.
    /// </summary>
    protected override void OnDataChanged()
    {
        if (!isOpeningCard && !isDrawScroll)
            (goldfish, silverfish) = (Player.petInfo.goldfish, Player.petInfo.silverfish);
    }

    protected override void OnHide() => StopAutoOpen();

    protected override void OnUpdate(float time)
    {
        diamondLabel.Show(Player.petInfo.diamond);
        foreach (var label in fishLabels) label.Update(time);
        if (isAutoOpen && !isOpeningCard && !isDrawScroll) Roll();
    }

    // ---- rolling

    /// <summary>
    /// Ends automatic rolling as soon as the finger touches the button, because each roll costs diamonds. The same
    /// press doesn't start another roll.
    /// </summary>
    void StopOnTouch()
    {
        hasStoppedRolling = isAutoOpen;
        if (isAutoOpen) StopAutoOpen();
    }

    void OnClickDetected()
    {
        if (!hasStoppedRolling && !isOpeningCard && !isDrawScroll) Roll();
    }

    /// <summary>Starts automatic rolling.</summary>
    void OnLongPressDetected()
    {
        if (hasStoppedRolling) return;
        isAutoOpen = true;
        diceButton.Show(isAutoOpen);
        multipleButton.Enabled = false;
    }

    /// <summary>Ends automatic rolling.</summary>
    void StopAutoOpen()
    {
        isAutoOpen = false;
        diceButton.Show(isAutoOpen);
        multipleButton.Enabled = true;
    }

    async void Roll()
    {
        if (Player.petInfo.diamond < Player.DiceMultiple)
        {
            if (!isAutoOpen || Player.DiceMultiple == 1) RefuseRoll();
            else
            {
                Player.DiceMultiple = 1;                             // rolling continues with the smallest stake
                ShowStake();
            }
            return;
        }
        isOpeningCard = true;
        die = 0;
        App.Sound.Play("pethome/dice");
        card.ShowBack();
        Tumble();
        int startSquare = Player.CurrentDicePosition;
        var (outcome, roll) = await TapDataStorage.Instance.Execute(new RollDice(startSquare, Player.DiceMultiple));
        if (IsDestroyed) return;
        if (roll == null) CancelRoll(outcome);
        else ShowResult(startSquare, roll);
    }

    /// <summary>
    /// Ends a roll that the server has refused. The player may have rolled on another device, so the marker moves to
    /// the square on which it is now.
    /// </summary>
    void CancelRoll(Outcome outcome)
    {
        EndRoll();
        PutMarker(Player.CurrentDicePosition);
        CheckDrawCardAnimation();
        if (outcome == Outcome.AlreadyDone) return;
        StopAutoOpen();
        ShowToast(outcome.GetFailureText(FailureTexts.PetHome));
    }

    /// <summary>Moves the marker, and turns over the card with the result of a roll.</summary>
    void ShowResult(int startSquare, DiceRoll roll)
    {
        die = roll.Die;
        rarity = roll.Kind;
        MoveMarker(startSquare, roll.Die);
        card.Reveal(roll.Kind, roll.Amount);
        App.Scheduler.After(Widgets, CardShownAfter, PlayFishFeedbacks);
        App.Scheduler.After(Widgets, StripShownAfter, CheckDrawCardAnimation);
        App.Scheduler.After(Widgets, NextRollAfter, EndRoll);
    }

    /// <summary>Allows the next roll, and shows balances that have changed during this one.</summary>
    void EndRoll()
    {
        isOpeningCard = false;
        OnDataChanged();
    }

    void RefuseRoll()
    {
        StopAutoOpen();
        ShowHint("钻石不足", isError: true);
        GUISoundManager.Instance?.PlayCancelMatchingSound();
    }

    /// <summary>Plays the sound of the result, and updates the balances.</summary>
    void PlayFishFeedbacks()
    {
        App.Sound.Play(rarity switch
        {
            CardRarityEnum.Diamond => "pethome/diamond",
            CardRarityEnum.SilverFish => "pethome/silverfish",
            CardRarityEnum.GoldFishLoss => "pethome/bones",
            CardRarityEnum.Trap => "pethome/nothing",
            CardRarityEnum.RandomDraw => "ui/ActivityEntranceSound",
            _ => "pethome/goldfish"
        });
        UpdateNumbers();
    }

    void UpdateNumbers()
    {
        (goldfish, silverfish) = (Player.petInfo.goldfish, Player.petInfo.silverfish);
        OnCompleteDraw?.Invoke();
    }

    // ---- the strip of cards

    /// <summary>Shows the strip of cards if the player may draw a card from it.</summary>
    void CheckDrawCardAnimation()
    {
        if (Player.petInfo.draw == 0 || isDrawScroll) return;
        isDrawScroll = true;
        sliderCardView.Show();
    }

    /// <summary>Called when the strip of cards disappears.</summary>
    void EndSlideAnimation()
    {
        isDrawScroll = false;
        UpdateNumbers();
    }

    // ---- the stake

    /// <summary>Selects the next stake.</summary>
    void OnClickDiceMultiple()
    {
        if (isAutoOpen) return;
        Player.DiceMultiple = PetHomeRules.NextMultiple(Player.DiceMultiple, Player.petInfo.diamond);
        ShowStake();
    }

    void ShowStake()
    {
        multipleText.Text = "x" + Numbers.Format(Player.DiceMultiple);
        ShowHint(new("奖励 x {0}", Player.DiceMultiple));
    }

    void ShowHint(LocalizedText text, bool isError = false)
    {
        hintText.Text = $"{text}";
        hintText.Style = hintText.Style with { Colour = isError ? new(255, 154, 134) : plainHintColour };
        hintTextFeedback.Stop(App);
        hintTextFeedback.Play(App);
    }

    // ---- die and marker

    /// <summary>Rises from 0 to 1 and falls back to 0.</summary>
    static float Arc(float t) => 4 * t * (1 - t);

    void Tumble()
    {
        int lastFace = 0;
        App.Tweens.Run(dice, TumbleTime, t =>
        {
            int face = t < 1 || die == 0 ? (int)(t * 7) % 6 + 1 : die;
            if (face != lastFace) dice.Look = "dice_" + face;
            lastFace = face;
            dice.Rotation = 360 * t;
            dice.Scale = 1 + .3f * Arc(t);
        }, onEnd: () =>
        {
            if (die == 0 && isOpeningCard) Tumble();                   // the server hasn't responded yet
        });
    }

    void MoveMarker(int startSquare, int squares) => App.Tweens.Run(marker, HopTime * squares, t =>
    {
        float position = t * squares;
        int squaresPassed = Math.Min((int)position, squares - 1);
        float hopProgress = position - squaresPassed;
        Vector2 start = GetMarkerPosition(startSquare + squaresPassed);
        Vector2 target = GetMarkerPosition(startSquare + squaresPassed + 1);
        marker.Position = Vector2.Lerp(start, target, hopProgress) - new Vector2(0, HopHeight * Arc(hopProgress));
    }, Ease.Linear, onEnd: () => Bounce(squareWidgets[(startSquare + squares) % squareWidgets.Length]));

    /// <summary>Makes the square shrink for a moment when the marker lands on it.</summary>
    void Bounce(Widget square) =>
        App.Tweens.Run(square, BounceTime, t => square.Scale = 1 - .12f * Arc(t), Ease.Linear);

    void PutMarker(int position) => marker.Position = GetMarkerPosition(position);

    Vector2 GetMarkerPosition(int position) => squareWidgets[position % squareWidgets.Length].Position + markerOffset;
}
