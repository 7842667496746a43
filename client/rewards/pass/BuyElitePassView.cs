namespace Velmora.Client.Rewards;

/// <summary>
/// The window that sells the elite pass, alone or together with levels. The offer with levels disappears when too few
/// levels are left to be worth the price.
/// </summary>
public sealed class BuyElitePassView(Action onChanged) : Panel("", "buyElitePassView")
{
    [Id] readonly Widget elite = null!, eliteMore = null!, elitePrice = null!, eliteMorePrice = null!,
        eliteLevels = null!, prize = null!;

    /// <summary>The horizontal position of the first offer: next to the second one, or centred.</summary>
    (float Left, float Centre) eliteX;

    static BattlePassManager Pass => BattlePassManager.Instance;

    protected override void OnCreate()
    {
        eliteX = (elite.Position.X, (elite.Position.X + eliteMore.Position.X) / 2);
        elitePrice.Text = Numbers.Format(SeasonPass.ElitePrice);
        eliteMorePrice.Text = Numbers.Format(SeasonPass.EliteLevelsPrice);
        elite.OnTapAsync(() => OnBuyElitePass(SeasonPass.ElitePrice));
        eliteMore.OnTapAsync(() => OnBuyElitePass(SeasonPass.EliteLevelsPrice));
    }

    public override void Open()
    {
        if (Pass.Season.isBuyElite) ShowToast("已购买精英战令");
        else if (Pass.IsOver) ShowToast("已结束");
        else
        {
            if (BattlePassRewards.SeasonLook is { } look) prize.Look = $"cat/{look.Reward.Look}:show";
            OnDataChanged();
            Pass.SellCurrentSeasonIn(this);
            base.Open();
        }
    }

    protected override void OnDataChanged()
    {
        int levels = Pass.Season.EliteLevels;
        eliteMore.Visible = levels * SeasonPass.unitPrice >= SeasonPass.EliteLevelsPrice - SeasonPass.ElitePrice;
        elite.Position.X = eliteMore.Visible ? eliteX.Left : eliteX.Centre;
        eliteLevels.Text = $"+{levels} {MenuManager.Localization("Lv").Trim()}";
        PriceTag.ApplyStyle(elite, "btn_blue", SeasonPass.ElitePrice <= UserManager.Instance.Voucher);
        PriceTag.ApplyStyle(eliteMore, "btn_gold", SeasonPass.EliteLevelsPrice <= UserManager.Instance.Voucher);
    }

    public override void Close()
    {
        base.Close();
        onChanged();
    }

    async Task OnBuyElitePass(int price)
    {
        if (Pass.IsBusy)
        {
            ShowToast("请勿重复点击");
            return;
        }
        var outcome = await Pass.BuyElite(price);
        if (!IsDestroyed) BuyBattlePassView.ShowOutcome(this, outcome);
    }
}
