namespace Velmora.Rules;

/// <summary>
/// All products that are sold for money, as each payment service knows them: vouchers, the monthly card and the starter
/// pack.
/// </summary>
public static class Products
{
    public const string MonthlyCard = "MonthlyCard", NoviceGiftPack = "NoviceGiftPack";

    static readonly ProductInfo[] vouchers =
    [
        new("Product1", "voucher80", "com.product.voucher60", "US$0.99", 0.99m, 80, 0),
        new("Product2", "voucher240", "com.product.voucher180", "US$2.99", 2.99m, 240, 10),
        new("Product3", "voucher400", "com.product.voucher300", "US$4.99", 4.99m, 400, 20),
        new("Product4", "voucher800", "com.product.voucher600", "US$9.99", 9.99m, 800, 45),
        new("Product5", "voucher1200", "com.product.voucher900", "US$14.99", 14.99m, 1200, 70),
        new("Product6", "voucher2400", "com.product.voucher1800", "US$29.99", 29.99m, 2400, 150),
        new("Product7", "voucher4000", "com.product.voucher3000", "US$49.99", 49.99m, 4000, 300),
    ];

    // These names are sent to the payment services as they are, with their spaces.
    static readonly ProductInfo
        card = new(MonthlyCard, "monthly card ", "com.product.monthlycard", "US$4.99", 4.99m, 0, 0),
        pack = new(NoviceGiftPack, "Newbie Starter Pack ", "com.product.novicegiftpack", "US$0.99", 0.99m, 0, 0),
        storePack = pack with { id = "com.product.noviceGiftPack" };

    /// <summary>The web gateway also sells larger amounts.</summary>
    public static IReadOnlyList<ProductInfo> Kestrane { get; } =
    [
        .. vouchers,
        new("", "voucher40000", "com.product.voucher40000", "US$469", 469, 40000, 4000),
        new("", "voucher60000", "com.product.voucher60000", "US$699", 699, 60000, 6000),
        new("", "voucher90000", "com.product.voucher90000", "US$998", 998, 90000, 9000),
        card, pack
    ];

    public static IReadOnlyList<ProductInfo> Oru { get; } = [.. vouchers, card, pack];
    public static IReadOnlyList<ProductInfo> Vesk { get; } =
        [.. vouchers.Select(static tier => tier with { id = "com.product." + tier.name }), card, storePack];
    public static IReadOnlyList<ProductInfo> Store { get; } = [.. vouchers, card, storePack];

    /// <summary>Returns the product with this ID at any of the services. The two lists contain every ID.</summary>
    public static ProductInfo? Find(string id) => Kestrane.Concat(Vesk).FirstOrDefault(product => product.id == id);

    public static ProductInfo? FindByKey(string key) => Store.FirstOrDefault(product => product.Key == key);
}
