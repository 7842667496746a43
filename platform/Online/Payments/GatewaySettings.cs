using System.Security.Cryptography;
using System.Text;

namespace Velmora.Online;

/// <summary>The web page where players pay. All of it belongs to the build that is sold, and none of it into a log.</summary>
/// <param name="Submit">the page's address; empty: there is none</param>
/// <param name="Merchant">our number there</param>
/// <param name="Notify">where the gateway tells that somebody has paid</param>
/// <param name="Return">where the player goes then</param>
/// <param name="Key">what orders are signed with</param>
public sealed record GatewaySettings(string Submit, string Merchant, string Notify, string Return, string Key)
{
    public const string Page = "/submit.php";

    const string Notice = "/notify_url.php", Callback = "/1.1/functions/KestranePaymentCallback";

    /// <summary>Our own server plays the gateway where no money is taken.</summary>
    public static GatewaySettings OnTrial(Uri server) =>
        new(new Uri(server, Page).ToString(), "1", new Uri(server, Notice).ToString(), new Uri(server, Callback).ToString(),
            "trialtrialtrialtrialtrialtrialtr");

    /// <summary>Proves that an order is ours: values that are empty, and the signature itself, don't count. The gateway wants it so.</summary>
    public static string GetSign(IEnumerable<KeyValuePair<string, string>> parameters, string key)
    {
        var signed = parameters.Where(static pair => pair.Key is not ("sign" or "sign_type") && pair.Value != "").OrderBy(static pair => pair.Key,
            StringComparer.Ordinal);
        return Convert.ToHexStringLower(MD5.HashData(Encoding.UTF8.GetBytes(string.Join('&', signed.Select(static pair => $"{pair.Key}={pair.Value}")) + key)));
    }

    public override string ToString() => Submit == "" ? "no gateway" : "a gateway";
}
