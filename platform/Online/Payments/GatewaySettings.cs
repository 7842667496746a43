using System.Security.Cryptography;
using System.Text;

namespace Velmora.Online;

/// <summary>The web page where players pay. These settings are secrets of a store build: never log them.</summary>
/// <param name="Submit">The page's address; empty: there is none.</param>
/// <param name="Merchant">Our merchant ID at the gateway.</param>
/// <param name="Notify">The address that the gateway calls after a payment.</param>
/// <param name="Return">The page that players see after paying.</param>
/// <param name="Key">The key that signs orders.</param>
public sealed record GatewaySettings(string Submit, string Merchant, string Notify, string Return, string Key)
{
    public const string Page = "/submit.php";

    const string Notice = "/notify_url.php", Callback = "/1.1/functions/KestranePaymentCallback";

    /// <summary>Settings for trials, where our own server acts as the gateway and takes no money.</summary>
    public static GatewaySettings ForTests(Uri server) =>
        new(new Uri(server, Page).ToString(), "1", new Uri(server, Notice).ToString(),
            new Uri(server, Callback).ToString(), "trialtrialtrialtrialtrialtrialtr");

    /// <summary>Signs an order. The gateway ignores empty values and the signature's own fields.</summary>
    public static string GetSignature(IEnumerable<KeyValuePair<string, string>> parameters, string key)
    {
        var signedParameters = parameters.Where(static pair => pair.Key is not ("sign" or "sign_type")
            && pair.Value != "")
            .OrderBy(static pair => pair.Key, StringComparer.Ordinal);
        string text = string.Join('&', signedParameters.Select(static pair => $"{pair.Key}={pair.Value}")) + key;
        return Convert.ToHexStringLower(MD5.HashData(Encoding.UTF8.GetBytes(text)));
    }

    public override string ToString() => Submit == "" ? "no gateway" : "a gateway";
}
