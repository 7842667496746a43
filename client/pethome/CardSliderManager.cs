using Velmora.Screen.Motion;

namespace Velmora.Client.PetHome;

/// <summary>
/// A strip of moving cards. The player taps to stop it and wins the card that ends up under the frame.
/// </summary>
public sealed class CardSliderManager : Component
{
    const float FrameFadeTime = .2f, OtherCardsFadeTime = .5f, PrizeTime = 1.5f, StripFadeTime = .5f, GrowTime = .4f;

    [Id] readonly Widget strip = null!, chosenFrame = null!, stopHint = null!;
    readonly SliderCard[] cards = new SliderCard[CardStrip.cardCount];
    readonly CardRarityEnum[] visibleBacks = new CardRarityEnum[CardStrip.cardCount];
    CardStrip? cardStrip;
    CardPrize? prize;
    bool isDrawingCard;

    /// <summary>Called when the player has seen the prize.</summary>
    public Action? EndSlideAnimation { get; set; }

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        foreach (var sample in strip.Children.ToArray()) sample.Destroy();
        for (int i = 0; i < cards.Length; i++)
            cards[i] = strip.Add(App.Screens.BuildPart("petboard", "sliderCard")).Attach(new SliderCard());
        ((Widget)Node).Clicked += OnClick;
    }

    public void Show()
    {
        cardStrip = new(UserManager.Instance.CollectRarityUnlocked, Random.Shared);
        cardStrip.Open();
        for (int i = 0; i < cards.Length; i++)
        {
            visibleBacks[i] = cardStrip.KindOf(i);
            cards[i].ShowBack(visibleBacks[i]);
            (cards[i].Node.Alpha, cards[i].Node.Scale) = (1, 1);
        }
        App.Tweens.Kill(this);                                         // the previous strip may be fading out
        Node.Visible = true;
        Node.TakesTouches = true;
        Node.Alpha = 1;
        chosenFrame.Alpha = 1;
        stopHint.Visible = true;
        PlaceCards();
    }

    /// <summary>
    /// Draws a card. The strip keeps moving until the server has responded. If the request fails, the player can tap
    /// again.
    /// </summary>
    async void OnClick()
    {
        if (isDrawingCard || cardStrip is not { IsScrolling: true }) return;
        GUISoundManager.Instance?.PlayHeroChoseClick();
        isDrawingCard = true;
        stopHint.Visible = false;
        (var outcome, prize) =
            await TapDataStorage.Instance.Execute(new DrawCard(UserManager.Instance.CollectRarityUnlocked));
        isDrawingCard = false;
        if (Node.IsDestroyed) return;
        if (prize != null) cardStrip.Stop();
        else if (outcome == Outcome.AlreadyDone) FadeOut();       // the player has drawn the card on another device
        else
        {
            stopHint.Visible = true;
            MessagesUI.AddTo(Node.Scene!)
                .AddMessage(outcome.GetFailureText(FailureTexts.PetHome), "", MessageLevel.None);
        }
    }

    protected override void OnUpdate(float time)
    {
        if (cardStrip is not { IsAtRest: false }) return;
        cardStrip.Update(time);
        PlaceCards();
        if (cardStrip.IsAtRest) Reveal();
    }

    void PlaceCards()
    {
        for (int i = 0; i < cards.Length; i++)
        {
            cards[i].Node.Position = new(cardStrip!.GetOffsetFromFrame(i), 0);
            var kind = cardStrip.KindOf(i);
            if (visibleBacks[i] == kind) continue;
            visibleBacks[i] = kind;
            cards[i].ShowBack(kind);
        }
    }

    void Reveal()
    {
        var chosen = cards[cardStrip!.targetCardIndex];
        chosen.Node.MoveToFront();
        chosen.Reveal(prize!.Kind, prize.Amount);
        GUISoundManager.Instance?.PlayOpenChestSound();
        App.Tweens.Run(chosen, GrowTime, t => chosen.Node.Scale = 1 + .25f * t, Ease.OutBack);
        App.Tweens.Run(chosenFrame, FrameFadeTime, t => chosenFrame.Alpha = 1 - t);
        foreach (var card in cards)
            if (card != chosen) App.Tweens.Run(card, OtherCardsFadeTime, t => card.Node.Alpha = 1 - t);
        App.Scheduler.After(Node, PrizeTime, FadeOut);
    }

    /// <summary>Fades out the strip. The board below can be used at once.</summary>
    void FadeOut()
    {
        Node.TakesTouches = false;
        EndSlideAnimation?.Invoke();
        App.Tweens.Run(this, StripFadeTime, t => Node.Alpha = 1 - t, onEnd: () => Node.Visible = false);
    }
}
