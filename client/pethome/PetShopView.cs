namespace Velmora.Client.PetHome;

/// <summary>A food or a toy, as it appears in a list.</summary>
public readonly record struct PetProduct(int Id, string Look, string Name, string Describe, int Price);

/// <summary>A list of items that the player can buy for a cat. They cost silverfish.</summary>
/// <param name="list">ID of the list widget</param>
public abstract class PetShopView(string list, string title, Func<PetConfigData, IEnumerable<PetProduct>> wares)
    : Panel("")
{
    [Id] readonly Widget titleText = null!;

    /// <summary>Called with the ID of the item that the player wants to buy.</summary>
    Action<int>? onBuyClick;
    ScrollList rows = null!;

    protected override void OnCreate()
    {
        PetProduct[] all = [.. wares(PetConfigInfo.OfGame.petConfigData)];
        rows = Widgets.Find<ScrollList>(list);
        rows.Count = all.Length;
        rows.Bind = (row, i) =>
        {
            row.Find<Widget>("iconImg").Look = all[i].Look;
            row.Find<Widget>("nameText").Text = MenuManager.Localization(all[i].Name);
            row.Find<Widget>("describeText").Text = MenuManager.Localization(all[i].Describe);
            row.Find<Widget>("priceText").Text = Numbers.Format(all[i].Price);
            PriceTag.ApplyStyle(row.Find<Widget>("buyBtn"), "btn_gold",
                all[i].Price <= UserManager.Instance.petInfo.silverfish);
        };
        rows.OnTap(i => onBuyClick?.Invoke(all[i].Id), "buyBtn");
    }

    public void Show(string cat, Action<int> onBuyClick)
    {
        (titleText.Text, this.onBuyClick) = (MenuManager.Localization(title) + cat, onBuyClick);
        rows.Refresh();
        Open();
    }
}
