namespace Velmora.Client.Core;

/// <summary>
/// The sounds of the interface, one for each kind of action. A button clicks unless its
/// action plays another sound. Sounds without a file are skipped.
/// </summary>
public sealed class GUISoundManager : Component
{
    static readonly SingletonComponent<GUISoundManager> instance = new();
    public static GUISoundManager? Instance { get => instance.Value; private set => instance.Value = value; }

    // The names are fixed, because they are also the names of the sound files. "Enermy" is misspelt.
    public FeedbackPlayer? CommonButtonClick;                   // a button whose action has no sound of its own
    public FeedbackPlayer? CardWoosh;                           // a card or a small window flies in
    public FeedbackPlayer? OpenChestSound;                      // a chest opens, or a prize appears
    public FeedbackPlayer? HeroChoseClick;                      // the player selects a hero, a skin or a prize
    public FeedbackPlayer? CountDown3sSound;                    // each of the last seconds of the hero selection
    public FeedbackPlayer? CountDownSound;                      // each of the last seconds before a match
    public FeedbackPlayer? EnterMatchingStageSound;             // the search for opponents begins
    public FeedbackPlayer? CancelMatchingSound;                 // the search for opponents is cancelled
    public FeedbackPlayer? EnterConfirmationSound;              // opponents were found, and the players must confirm
    public FeedbackPlayer? AcceptConfirmSound;                  // the player has confirmed
    public FeedbackPlayer? EnterGameRoomSound;                  // all players have confirmed
    public FeedbackPlayer? KickedOutOfQueueSound;               // the match is cancelled, because a player is missing
    public FeedbackPlayer? PlayerHeroLockedSound;               // the player has confirmed their hero
    public FeedbackPlayer? EnermyHeroLockedSound;               // an opponent has confirmed their hero
    public FeedbackPlayer? FinalAdjustmentSound;                // all heroes are chosen, and skins can be changed
    public FeedbackPlayer? ModeSelectionSound;                  // an arrow selects the next mode or hero
    public FeedbackPlayer? EnterHeroRoomSound;                  // a page opens that has no sound of its own
    public FeedbackPlayer? EnterEquipmentSound;                 // the page of equipment or heirlooms opens
    public FeedbackPlayer? EnterTaskListSound;                  // the page of tasks or of the cats' finds opens
    public FeedbackPlayer? ActivityEntranceSound;               // the page of the daily rewards opens
    public FeedbackPlayer? ShopButtonSound;                     // the shop for skins and heroes opens
    public FeedbackPlayer? PreorderInStoreSound;                // the shop of a match opens
    public FeedbackPlayer? SwitchAndReturnSound;                // a page closes that has no sound of its own
    public FeedbackPlayer? BackReturnSound;                     // a dialog closes
    public FeedbackPlayer? SwitchCategoryOp1Sound;              // a tab of the page for messages and emoticons
    public FeedbackPlayer? SwitchCategoryOp2Sound;              // any other tab
    public FeedbackPlayer? EquipmentClickSound;                 // equipment is bought in the shop of a match
    public FeedbackPlayer? PurchaseInStoreSound;                // equipment is bought with the quick-buy button
    public FeedbackPlayer? SaleSound;                           // equipment is sold
    public FeedbackPlayer? PurchaseSound;                       // something is bought outside a match
    public FeedbackPlayer? ReceivingRewardSound;
    public FeedbackPlayer? BadgeEntranceSound;                  // the badge of a rank appears
    public FeedbackPlayer? PurplebadgeEntranceSound;            // a badge is replaced by that of the next rank
    public FeedbackPlayer? StarDecreaseSound;                   // the player loses a star of their rank
    public FeedbackPlayer? StarIncreaseSound;                   // the player wins a star, or reaches a level
    public FeedbackPlayer? CoinsCountedSound;                   // a balance grows

    double lastPlayed = -1;

    public void PlayCommonButtonClick() => Play(CommonButtonClick);
    public void PlayCardWooshSound() => Play(CardWoosh);
    public void PlayOpenChestSound() => Play(OpenChestSound);
    public void PlayHeroChoseClick() => Play(HeroChoseClick);
    public void PlayCountDown3SSound() => Play(CountDown3sSound);
    public void PlayActivityEntranceSound() => Play(ActivityEntranceSound);
    public void PlayBackReturnSound() => Play(BackReturnSound);
    public void PlayCancelMatchingSound() => Play(CancelMatchingSound);
    public void PlayCountDownSound() => Play(CountDownSound);
    public void PlayEnterConfirmationSound() => Play(EnterConfirmationSound);
    public void PlayEnterEquipmentSound() => Play(EnterEquipmentSound);
    public void PlayEnterGameRoomSound() => Play(EnterGameRoomSound);
    public void PlayEnterHeroRoomSound() => Play(EnterHeroRoomSound);
    public void PlayEnterMatchingStageSound() => Play(EnterMatchingStageSound);
    public void PlayEnterTaskListSound() => Play(EnterTaskListSound);
    public void PlayFinalAdjustmentSound() => Play(FinalAdjustmentSound);
    public void PlayModeSelectionSound() => Play(ModeSelectionSound);
    public void PlayAcceptConfirmSound() => Play(AcceptConfirmSound);
    public void PlayKickedOutOfQueueSound() => Play(KickedOutOfQueueSound);
    public void PlayPreorderInStoreSound() => Play(PreorderInStoreSound);
    public void PlayEquipmentClickSound() => Play(EquipmentClickSound);
    public void PlayPurchaseSound() => Play(PurchaseSound);
    public void PlayPurchaseInStoreSound() => Play(PurchaseInStoreSound);
    public void PlayReceivingRewardSound() => Play(ReceivingRewardSound);
    public void PlaySaleSound() => Play(SaleSound);
    public void PlaySwitchAndReturnSound() => Play(SwitchAndReturnSound);
    public void PlaySwitchCategoryOp1Sound() => Play(SwitchCategoryOp1Sound);
    public void PlaySwitchCategoryOp2Sound() => Play(SwitchCategoryOp2Sound);
    public void PlayBadgeEntranceSound() => Play(BadgeEntranceSound);
    public void PlayEnermyHeroLockedSound() => Play(EnermyHeroLockedSound);
    public void PlayPlayerHeroLockedSound() => Play(PlayerHeroLockedSound);
    public void PlayPurplebadgeEntranceSound() => Play(PurplebadgeEntranceSound);
    public void PlayShopButtonSound() => Play(ShopButtonSound);
    public void PlayStarDecreaseSound() => Play(StarDecreaseSound);
    public void PlayStarIncreaseSound() => Play(StarIncreaseSound);
    public void PlayCoinsCountedSound() => Play(CoinsCountedSound);
    public void StopBadgeEntranceSound() => BadgeEntranceSound?.Stop();

    void Play(FeedbackPlayer? sound)
    {
        lastPlayed = App.Time;
        sound?.Play();
    }

    void OnButtonClicked(Widget button)
    {
        if (Instance == this && lastPlayed != App.Time) PlayCommonButtonClick();
    }

    protected override void OnCreate()
    {
        Instance = this;
        App.Stage.Clicked += OnButtonClicked;
        foreach (var sound in typeof(GUISoundManager).GetFields())
            if (App.Sound.Has("ui/" + sound.Name))
                sound.SetValue(this, FeedbackPlayer.OfSound(App, "ui/" + sound.Name));
    }

    protected override void OnDestroy() => App.Stage.Clicked -= OnButtonClicked;
}
