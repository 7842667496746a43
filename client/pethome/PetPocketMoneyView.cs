namespace Velmora.Client.PetHome;

/// <summary>
/// The window in which players give a cat silverfish as pocket money for its outings. It offers several fixed amounts,
/// and one that the player chooses.
/// </summary>
public sealed class PetPocketMoneyView() : Panel("")
{
    /// <summary>The chosen amount is a multiple of this.</summary>
    const int Step = 10;

    [Id] readonly Widget titleText = null!, totalBalanceText = null!, balanceText = null!;
    [Id] readonly ScrollList offers = null!;
    Action<int>? onGiveClick;

    /// <summary>The amount that the player has chosen.</summary>
    int dragPocketMoney;

    static List<PetPocketMoney> Offers => PetConfigInfo.OfGame.petConfigData.pocketMoney;

    protected override void OnCreate()
    {
        offers.Count = Offers.Count;
        offers.Bind = (row, i) =>
        {
            if (row.GetComponent<AmountChooser>() is { } chooser)
            {
                chooser.Choose(dragPocketMoney);
                return;
            }
            row.Find<Widget>("nameText").Text = PetTexts.Format(Offers[i].name, Offers[i].value);
            ShowPrice(row, Offers[i].value);
            // Without a value, the player chooses the amount.
            if (Offers[i].value == 0) row.Attach(new AmountChooser(this, Offers[i]));
        };
        offers.OnTap(i => onGiveClick?.Invoke(Offers[i].value > 0 ? Offers[i].value : dragPocketMoney), "buyBtn");
    }

    public void Show(string catName, int totalBalance, int balance, Action<int> onGiveClick)
    {
        this.onGiveClick = onGiveClick;
        titleText.Text = MenuManager.Localization("零花钱 - ") + catName;
        totalBalanceText.Text = PetTexts.Format("总余额：{0}", totalBalance);
        balanceText.Text = PetTexts.Format("{0}余额：{1}", catName, balance);
        offers.Refresh();
        Open();
    }

    static void ShowPrice(Node row, int amount) =>
        PriceTag.ApplyStyle(row.Find<Widget>("buyBtn"), "btn_gold", amount <= UserManager.Instance.petInfo.silverfish);

    /// <summary>A slider and two buttons to choose the amount.</summary>
    sealed class AmountChooser(PetPocketMoneyView view, PetPocketMoney offer) : Component
    {
        const float NameOffset = 34;

        [Id] readonly Widget nameText = null!, minusBtn = null!, plusBtn = null!, slider = null!, fill = null!,
            knob = null!;
        [Id] readonly Node progressBar = null!;
        Slider bar = null!;

        protected override void OnCreate()
        {
            IdAttribute.Bind(this, Node);
            progressBar.Visible = true;
            nameText.Position.Y -= NameOffset;
            bar = new(slider, fill, knob, 0);
            bar.Changed += share => Choose((int)MathF.Round(offer.maxValue * share / Step) * Step, isSliding: true);
            minusBtn.Clicked += () => Choose(view.dragPocketMoney - Step);
            plusBtn.Clicked += () => Choose(view.dragPocketMoney + Step);
            Choose(offer.minValue);
        }

        /// <summary>Sets the amount. It is corrected if it is too low or too high.</summary>
        public void Choose(int amount, bool isSliding = false)
        {
            amount = Math.Clamp(amount, Math.Max(offer.minValue, Step), offer.maxValue);
            view.dragPocketMoney = amount;
            nameText.Text = PetTexts.Format("零花钱：{0}", amount);
            ShowPrice(Node, amount);
            if (!isSliding) bar.Set((float)amount / offer.maxValue, silent: true);
        }
    }
}
