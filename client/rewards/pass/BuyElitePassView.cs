namespace Velmora.Client.Rewards;

/// <summary>Sells the elite pass, alone or with levels. The second offer disappears when too few levels are left to be worth the price.</summary>
public sealed class BuyElitePassView(Action changed) : Panel("", "buyElitePassView")
{
    [Id] readonly Widget elite = null!, eliteMore = null!, elitePrice = null!, eliteMorePrice = null!, eliteLevels = null!, prize = null!;
    (float Beside, float Alone) place;

    static BattlePassManager Pass => BattlePassManager.Instance;

    protected override void OnCreate()
    {
        place = (elite.At.X, (elite.At.X + eliteMore.At.X) / 2);
        (elitePrice.Text, eliteMorePrice.Text) = (Numbers.Of(SeasonPass.ElitePrice), Numbers.Of(SeasonPass.EliteLevelsPrice));
        elite.OnTap(() => OnBuyElitePass(SeasonPass.ElitePrice));
        eliteMore.OnTap(() => OnBuyElitePass(SeasonPass.EliteLevelsPrice));
    }

    public override void Open()
    {
        if (Pass.Season.isBuyElite) Say("已购买精英战令");
        else if (Pass.IsOver) Say("已结束");
        else
        {
            if (BattlePassRewards.Look is { } look) prize.Look = $"cat/{look.Reward.Look}:show";
            OnNews();
            Pass.SellIn(this);
            base.Open();
        }
    }

    protected override void OnNews()
    {
        int levels = Pass.Season.EliteLevels;
        eliteMore.Visible = levels * SeasonPass.unitPrice >= SeasonPass.EliteLevelsPrice - SeasonPass.ElitePrice;
        elite.At.X = eliteMore.Visible ? place.Beside : place.Alone;
        eliteLevels.Text = $"+{levels} {MenuManager.Localization("Lv").Trim()}";
        PriceTag.Dress(elite, "btn_blue", SeasonPass.ElitePrice <= UserManager.Instance.Voucher);
        PriceTag.Dress(eliteMore, "btn_gold", SeasonPass.EliteLevelsPrice <= UserManager.Instance.Voucher);
    }

    public override void Close()
    {
        base.Close();
        changed();
    }

    async Task OnBuyElitePass(int price)
    {
        if (Pass.IsBusy)
        {
            Say("请勿重复点击");
            return;
        }
        var outcome = await Pass.BuyElite(price);
        if (!IsDestroyed) BuyBattlePassView.Tell(this, outcome);
    }
}
