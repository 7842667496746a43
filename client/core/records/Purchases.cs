namespace Velmora.Client.Core;

/// <summary>The monthly card, and orders for real money.</summary>
public partial class TapDataStorage
{
    public const string Paying = "支付中", Paid = "已支付";

    /// <param name="isNewRequest">the held row may be older than a purchase</param>
    public Task<Row?> GetMonthlyCardInfo(bool isNewRequest) => If(() => monthlyCardData.Read(isFresh: isNewRequest));

    /// <returns>the order's id; empty when it couldn't be made</returns>
    public async Task<string> AddRechargeOrder(string channel, string price, string productName, string thirdPartyOrderNumber) =>
        (await Cloud.OrNone(() => Add(new("RechargeOrderForm")
        {
            First = new Fields(Named)
            {
                ["channel"] = channel, ["productPrice"] = price.Replace("US$", ""), ["productName"] = productName, ["state"] = Paying,
                ["thirdPartyOrderNumber"] = thirdPartyOrderNumber
            }
        })))?.Id ?? "";

    public Task UpdateRechargeOrder(string objectId, string rechargeAmount, string thirdPartyOrderNumber) => Write("RechargeOrderForm", objectId, new()
    {
        ["state"] = Paid, ["rechargeAmount"] = rechargeAmount, ["thirdPartyOrderNumber"] = thirdPartyOrderNumber
    });

    public Task<Row?> GetRechargeOrder(string objectId) => Cloud.OrNone(() => Find("RechargeOrderForm", objectId));
}
