/*
 * Serves one address in two ways: GET shows the order with a button, and POST confirms it through
 * Payments in a database transaction. The form names no target, so the browser posts to the same
 * address with the same query. ReadOrder therefore checks the order anew in both requests, and
 * nothing is kept here between them.
 */
using Microsoft.AspNetCore.Builder;
using Microsoft.AspNetCore.Http;
using Microsoft.AspNetCore.Routing;

namespace Velmora.Server;

/// <summary>
/// Simulates the payment gateway with a page that asks whether to pay, takes no money and reports the payment.
/// </summary>
sealed class FakePaymentGateway(Database database, Payments payments)
{
    public void MapEndpoints(IEndpointRouteBuilder endpoints)
    {
        endpoints.MapGet(GatewaySettings.Page, ShowPaymentPage);
        endpoints.MapPost(GatewaySettings.Page, Pay);
    }

    /// <summary>
    /// The pattern doesn't match null, so a refused order gives WritePage null. An amount of 80
    /// shows "80 vouchers", and 0 shows the product's name.
    /// </summary>
    Task ShowPaymentPage(HttpContext context) => WritePage(context, ReadOrder(context) is var (product, _) ? $"""
        <p>{(product.amount > 0 ? product.amount + " vouchers" : product.name)}, {product.priceString}</p>
        <p>This is a trial: no money is taken.</p><form method="post"><button>Pay</button></form>
        """ : null);

    async Task Pay(HttpContext context)
    {
        if (ReadOrder(context) is not var (product, order))
        {
            await WritePage(context, null);
            return;
        }
        string? reason = null;
        try
        {
            // Order "17" gets the payment ID "gateway-17" each time. For a paid order
            // ConfirmPayment returns false, which is ignored here, so posting again shows "Paid"
            // without a second receipt.
            await database.RunTransaction(transaction =>
                payments.ConfirmPayment(transaction, order, product.id, "gateway-" + order));
        }
        catch (CloudException exception) { reason = exception.Message; }
        await WritePage(context, reason == null
            ? "<p>Paid. Your purchase is in the game.</p>"
            : $"<p>Not paid: {reason}.</p>");
    }

    /// <summary>Reads the order from the page's address. Returns null if the signature or the price is wrong.</summary>
    static (ProductInfo, string)? ReadOrder(HttpContext context)
    {
        var query = context.Request.Query.ToDictionary(static pair => pair.Key, static pair => pair.Value.ToString());
        string Value(string key) => query.GetValueOrDefault(key, "");
        string signingKey = GatewaySettings.ForTests(new("http://localhost")).Key;
        if (Value("sign") != GatewaySettings.GetSignature(query, signingKey)) return null;
        var productInfo = Products.Kestrane.FirstOrDefault(product => product.id == Value("param"));
        // Compares text in the invariant culture: a price of 4.99 matches "4.99" on any machine,
        // but not "4,99" or "4.990".
        if (productInfo == null || Value("money") != FormattableString.Invariant($"{productInfo.price}")) return null;
        return (productInfo, Value("out_trade_no"));
    }

    /// <summary>
    /// A null page means a refused order: status 400 and a fixed message.
    /// </summary>
    static Task WritePage(HttpContext context, string? page)
    {
        context.Response.StatusCode = page == null ? StatusCodes.Status400BadRequest : StatusCodes.Status200OK;
        context.Response.ContentType = "text/html; charset=utf-8";
        return context.Response.WriteAsync($$"""
            <!doctype html>
            <title>Velmora</title>
            <style>
              body { font: 24px sans-serif; margin: 4em auto; max-width: 20em; text-align: center }
              button { font: inherit; padding: .5em 2em }
            </style>
            {{page ?? "<p>This order isn't ours.</p>"}}
            """);
    }
}
