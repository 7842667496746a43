namespace Velmora.Client.Rewards;

/// <summary>The elite pass, alone or with thirty levels.</summary>
public sealed class BuyElitePassView(Action changed) : Panel("", "buyElitePassView")
{
    [Id] readonly Widget elite = null!, eliteMore = null!, prize = null!;

    static BattlePassManager Pass => BattlePassManager.Instance;

    protected override void OnCreate()
    {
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
