/*
 * Handle starts a charge without waiting for it, and picks order and product by position, because
 * each publisher's channel sends its values in a different order. Charge asks the player, has the
 * server record the payment, and only then reports success through HandleMessage of the current
 * channel.
 */
using System.Text.Json;

namespace Velmora.Client.Shop;

/// <summary>
/// Replaces the program of a publisher: asks the player whether to pay, and reports the payment to the server.
/// </summary>
static class SimulatedPublisher
{
    /// <param name="values">those that <see cref="PublisherIAP"/> sends for a payment</param>
    public static void Handle(string method, string[] values) => _ = Cloud.RunAndLogErrors(() => method switch
    {
        "ShowChargeViewOru" => Charge("Oru", order: values[2], product: values[4]),
        "ShowChargeViewVesk" => Charge("Vesk", order: values[1], product: values[2]),
        _ => Task.CompletedTask
    });

    static async Task Charge(string publisher, string order, string product)
    {
        if (!await PaymentSimulator.Ask(Products.Find(product)!))
        {
            await Send("OnChargeCancel", "");
            return;
        }
        string transactionId = "trial-" + order;
        // A NoResponse error isn't caught here: the server may have recorded the payment, so no
        // failure is sent and the client's polling has to settle the result.
        try { await Cloud.Connection.Request(new PayOrderInTestShop(order, product, transactionId)); }
        catch (CloudException exception) when (exception.Code != CloudError.NoResponse)
        {
            Cloud.Log(exception);
            await Send("OnChargeFail", "");
            return;
        }
        // The wrong message carries an empty order, which matches no pending payment, so
        // HandleMessage ignores it and polling continues.
        await PaymentSimulator.Respond(() => _ = Cloud.RunAndLogErrors(() => ReportSuccess(order)),
            wrongMessage: () => _ = Cloud.RunAndLogErrors(() => ReportSuccess("")));

        Task ReportSuccess(string paidOrder) =>
            Send("OnChargeSuccess",
                JsonSerializer.Serialize(new { orderId = transactionId, productId = product, cpOrderId = paidOrder }));
        Task Send(string callback, string text) =>
            PaymentChannel.Current is PublisherIAP paymentChannel
                ? paymentChannel.HandleMessage(callback + publisher, text)
                : Task.CompletedTask;
    }
}
