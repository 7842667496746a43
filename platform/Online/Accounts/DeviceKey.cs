using System.Security.Cryptography;
using System.Text;

namespace Velmora.Online;

/// <summary>What this device proves an account with. The secret half never leaves it.</summary>
public sealed class DeviceKey : IDisposable
{
    readonly ECDsa key;

    DeviceKey(ECDsa key) => this.key = key;

    public static DeviceKey Make() => new(ECDsa.Create(ECCurve.NamedCurves.nistP256));

    /// <summary>Null when the text is no key.</summary>
    public static DeviceKey? Read(string text)
    {
        var key = ECDsa.Create();
        try
        {
            key.ImportPkcs8PrivateKey(Convert.FromBase64String(text), out _);
            return new(key);
        }
        catch (Exception fault) when (fault is FormatException or CryptographicException)
        {
            key.Dispose();
            return null;
        }
    }

    /// <summary>To be kept where nobody else reads it.</summary>
    public string Secret => Convert.ToBase64String(key.ExportPkcs8PrivateKey());

    public byte[] Public => key.ExportSubjectPublicKeyInfo();

    public byte[] Sign(string challenge, Uri server) => key.SignData(Challenge(challenge, server.Authority), HashAlgorithmName.SHA256);

    public static byte[] Challenge(string challenge, string address) => Encoding.UTF8.GetBytes(challenge + "\n" + address);

    public void Dispose() => key.Dispose();
}
