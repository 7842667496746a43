namespace Velmora.Client.PetHome;

/// <summary>A food or a toy, as it appears in a list.</summary>
public readonly record struct PetProduct(int Id, string Look, string Name, string Description, int Price);

/// <summary>A window with items that the player can buy for a cat. They cost silverfish.</summary>
/// <param name="listId">ID of the list widget</param>
/// <param name="title">key of the title in the texts; the cat's name follows the title</param>
public abstract class PetShopView(string listId, string title, Func<PetConfigData, IEnumerable<PetProduct>> getProducts)
    : Panel("")
{
    [Id] readonly Widget titleText = null!;

    /// <summary>Called with the ID of the item that the player wants to buy.</summary>
    Action<int>? onBuyClick;
    ScrollList productList = null!;

    protected override void OnCreate()
    {
        PetProduct[] products = [.. getProducts(PetConfigInfo.OfGame.petConfigData)];
        productList = Widgets.Find<ScrollList>(listId);
        productList.Count = products.Length;
        productList.Bind = (row, i) =>
        {
            row.Find<Widget>("iconImg").Look = products[i].Look;
            row.Find<Widget>("nameText").Text = MenuManager.Localization(products[i].Name);
            row.Find<Widget>("describeText").Text = MenuManager.Localization(products[i].Description);
            row.Find<Widget>("priceText").Text = Numbers.Format(products[i].Price);
            PriceTag.ApplyStyle(row.Find<Widget>("buyBtn"), "btn_gold",
                products[i].Price <= UserManager.Instance.petInfo.silverfish);
        };
        productList.OnTap(i => onBuyClick?.Invoke(products[i].Id), "buyBtn");
    }

    public void Show(string catName, Action<int> onBuyClick)
    {
        titleText.Text = MenuManager.Localization(title) + catName;
        this.onBuyClick = onBuyClick;
        productList.Refresh();
        Open();
    }
}
