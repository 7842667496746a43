namespace Velmora.Client.Core;

/// <summary>The sounds of the interface, one for each thing that a player does. A sound that the data lack is left out.</summary>
public sealed class GUISoundManager : Component
{
    static readonly Own<GUISoundManager?> own = new();
    public static GUISoundManager? Instance { get => own.Value; private set => own.Value = value; }

    public FeedbackPlayer? CommonButtonClick, CardWoosh, OpenChestSound, HeroChoseClick, CountDown3sSound, ActivityEntranceSound, BackReturnSound,
        CancelMatchingSound, CountDownSound, EnterConfirmationSound, EnterEquipmentSound, EnterGameRoomSound, EnterHeroRoomSound,
        EnterMatchingStageSound, EnterTaskListSound, FinalAdjustmentSound, ModeSelectionSound, AcceptConfirmSound, KickedOutOfQueueSound,
        PreorderInStoreSound, EquipmentClickSound, PurchaseSound, PurchaseInStoreSound, ReceivingRewardSound, SaleSound,
        SwitchAndReturnSound, SwitchCategoryOp1Sound, SwitchCategoryOp2Sound, BadgeEntranceSound, EnermyHeroLockedSound,
        PlayerHeroLockedSound, PurplebadgeEntranceSound, ShopButtonSound, StarDecreaseSound, StarIncreaseSound;

    public void PlayCommonButtonClick() => CommonButtonClick?.Play();
    public void PlayCardWooshSound() => CardWoosh?.Play();
    public void PlayOpenChestSound() => OpenChestSound?.Play();
    public void PlayHeroChoseClick() => HeroChoseClick?.Play();
    public void PlayCountDown3SSound() => CountDown3sSound?.Play();
    public void PlayActivityEntranceSound() => ActivityEntranceSound?.Play();
    public void PlayBackReturnSound() => BackReturnSound?.Play();
    public void PlayCancelMatchingSound() => CancelMatchingSound?.Play();
    public void PlayCountDownSound() => CountDownSound?.Play();
    public void PlayEnterConfirmationSound() => EnterConfirmationSound?.Play();
    public void PlayEnterEquipmentSound() => EnterEquipmentSound?.Play();
    public void PlayEnterGameRoomSound() => EnterGameRoomSound?.Play();
    public void PlayEnterHeroRoomSound() => EnterHeroRoomSound?.Play();
    public void PlayEnterMatchingStageSound() => EnterMatchingStageSound?.Play();
    public void PlayEnterTaskListSound() => EnterTaskListSound?.Play();
    public void PlayFinalAdjustmentSound() => FinalAdjustmentSound?.Play();
    public void PlayModeSelectionSound() => ModeSelectionSound?.Play();
    public void PlayAcceptConfirmSound() => AcceptConfirmSound?.Play();
    public void PlayKickedOutOfQueueSound() => KickedOutOfQueueSound?.Play();
    public void PlayPreorderInStoreSound() => PreorderInStoreSound?.Play();
    public void PlayEquipmentClickSound() => EquipmentClickSound?.Play();
    public void PlayPurchaseSound() => PurchaseSound?.Play();
    public void PlayPurchaseInStoreSound() => PurchaseInStoreSound?.Play();
    public void PlayReceivingRewardSound() => ReceivingRewardSound?.Play();
    public void PlaySaleSound() => SaleSound?.Play();
    public void PlaySwitchAndReturnSound() => SwitchAndReturnSound?.Play();
    public void PlaySwitchCategoryOp1Sound() => SwitchCategoryOp1Sound?.Play();
    public void PlaySwitchCategoryOp2Sound() => SwitchCategoryOp2Sound?.Play();
    public void PlayBadgeEntranceSound() => BadgeEntranceSound?.Play();
    public void PlayEnermyHeroLockedSound() => EnermyHeroLockedSound?.Play();
    public void PlayPlayerHeroLockedSound() => PlayerHeroLockedSound?.Play();
    public void PlayPurplebadgeEntranceSound() => PurplebadgeEntranceSound?.Play();
    public void PlayShopButtonSound() => ShopButtonSound?.Play();
    public void PlayStarDecreaseSound() => StarDecreaseSound?.Play();
    public void PlayStarIncreaseSound() => StarIncreaseSound?.Play();
    public void StopBadgeEntranceSound() => BadgeEntranceSound?.Stop();

    protected override void OnCreate()
    {
        Instance = this;
        foreach (var sound in typeof(GUISoundManager).GetFields())
            if (App.Sound.Has("ui/" + sound.Name)) sound.SetValue(this, FeedbackPlayer.OfSound(App, "ui/" + sound.Name));
    }

    protected override void OnDestroy()
    {
        if (Instance == this) Instance = null;
    }
}
