namespace Velmora.Client.Rewards;

/// <summary>The window that sells levels of the season for vouchers. It shows the rewards of these levels.</summary>
public sealed class BuyBattlePassView(Action onChanged) : Panel("", "BuyBattlePassView")
{
    /// <summary>Maximum number of levels in one purchase.</summary>
    const int MaxLevels = 100;
    const string GoldColourTag = "<color=#B86A00>";

    [Id] readonly Widget tipsText = null!, priceText = null!, minus = null!, plus = null!, levels = null!,
        levelsFill = null!, levelsKnob = null!, buy = null!;
    [Id] readonly ScrollList previews = null!;

    Slider slider = null!;
    List<RewardInfo> shownRewards = [];

    /// <summary>The number of levels that the player has chosen.</summary>
    int buyLevel = 1;

    static BattlePassManager Pass => BattlePassManager.Instance;

    /// <summary>Number of levels that the player can buy now; 0 at the last level.</summary>
    static int PurchasableLevels => Math.Min(MaxLevels, SeasonPass.maxLevel - Pass.Season.level);

    protected override void OnCreate()
    {
        (minus.Text, plus.Text) = ("-", "+");
        slider = new(levels, levelsFill, levelsKnob, 0);
        slider.Changed += share => SetLevels(1 + (int)MathF.Round(share * (MaxLevels - 1)), isDragged: true);
        minus.Clicked += () => ChangeLevels(-1);
        plus.Clicked += () => ChangeLevels(1);
        buy.OnTapAsync(OnBuyLevel);
        previews.Bind = (row, i) => (row.Find<Widget>("iconImg").Look, row.Find<Widget>("countText").Text) =
            (shownRewards[i].icon, "x" + Numbers.Format(shownRewards[i].count));
    }

    public override void Open()
    {
        if (Pass.IsOver)
        {
            ShowToast("已结束");
            return;
        }
        Pass.SellCurrentSeasonIn(this);
        SetLevels(1);
        base.Open();
    }

    public override void Close()
    {
        base.Close();
        onChanged();
    }

    protected override void OnDataChanged() => SetLevels(Math.Max(buyLevel, 1));

    void ChangeLevels(int step) => SetLevels(Math.Clamp(buyLevel + step, 1, MaxLevels));

    void SetLevels(int count, bool isDragged = false)
    {
        buyLevel = Math.Min(count, PurchasableLevels);
        if (!isDragged) slider.Set((buyLevel - 1f) / (MaxLevels - 1), silent: true);
        tipsText.Text = string.Format(MenuManager.Localization("购买{0}级升至{1}级"), $"{GoldColourTag}{buyLevel}</color>",
            $"{GoldColourTag}{Pass.Season.level + buyLevel}</color>");
        priceText.Text = Numbers.Format(buyLevel * SeasonPass.unitPrice);
        PriceTag.ApplyStyle(buy, "btn_gold", buyLevel * SeasonPass.unitPrice <= UserManager.Instance.Voucher);
        shownRewards = Pass.GetRewardsOfNextLevels(buyLevel);
        previews.Count = shownRewards.Count;
        const float previewWidth = 176;
        previews.Size.X = (shownRewards.Count - 1) * previews.Step.X + previewWidth;
        previews.Refresh();
    }

    async Task OnBuyLevel()
    {
        if (Pass.IsBusy)
        {
            ShowToast("请勿重复点击");
            return;
        }
        // The player may move the slider before the server responds. This purchase doesn't change.
        var outcome = await Pass.BuyLevels(buyLevel);
        if (!IsDestroyed) ShowOutcome(this, outcome);
    }

    /// <summary>Shows the outcome of a purchase. If the player has received the item, the page closes.</summary>
    internal static void ShowOutcome(Panel page, Outcome outcome)
    {
        if (outcome == Outcome.Done) GUISoundManager.Instance?.PlayPurchaseSound();
        MessagesUI.AddTo(page.Scene).AddMessage(outcome == Outcome.Done
            ? "购买成功" : outcome.GetFailureText(FailureTexts.Pass), "", MessageLevel.None);
        if (outcome is Outcome.Done or Outcome.AlreadyDone) page.Close();
    }
}
