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
    public FeedbackPlayer? CommonButtonClick, CardWoosh, OpenChestSound, HeroChoseClick, CountDown3sSound,
        ActivityEntranceSound, BackReturnSound,
        CancelMatchingSound, CountDownSound, EnterConfirmationSound, EnterEquipmentSound, EnterGameRoomSound,
            EnterHeroRoomSound,
        EnterMatchingStageSound, EnterTaskListSound, FinalAdjustmentSound, ModeSelectionSound, AcceptConfirmSound,
            KickedOutOfQueueSound,
        PreorderInStoreSound, EquipmentClickSound, PurchaseSound, PurchaseInStoreSound, ReceivingRewardSound, SaleSound,
        SwitchAndReturnSound, SwitchCategoryOp1Sound, SwitchCategoryOp2Sound, BadgeEntranceSound, EnermyHeroLockedSound,
        PlayerHeroLockedSound, PurplebadgeEntranceSound, ShopButtonSound, StarDecreaseSound, StarIncreaseSound,
            CoinsCountedSound;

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
