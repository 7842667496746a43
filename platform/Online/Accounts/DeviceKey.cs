using System.Security.Cryptography;
using System.Text;

namespace Velmora.Online;

/// <summary>The key pair that identifies this device's account. The private key never leaves the device.</summary>
public sealed class DeviceKey : IDisposable
{
    readonly ECDsa key;

    DeviceKey(ECDsa key) => this.key = key;

    public static DeviceKey Create() => new(ECDsa.Create(ECCurve.NamedCurves.nistP256));

    /// <summary>Returns null if the text isn't a valid key.</summary>
    public static DeviceKey? Parse(string text)
    {
        var key = ECDsa.Create();
        try
        {
            key.ImportPkcs8PrivateKey(Convert.FromBase64String(text), out _);
            return new(key);
        }
        catch (Exception exception) when (exception is FormatException or CryptographicException)
        {
            key.Dispose();
            return null;
        }
    }

    /// <summary>The private key, to be stored where no other user of the device can read it.</summary>
    public string PrivateKey => Convert.ToBase64String(key.ExportPkcs8PrivateKey());

    public byte[] PublicKey => key.ExportSubjectPublicKeyInfo();

    public byte[] Sign(string challenge, Uri server) =>
        key.SignData(GetBytesToSign(challenge, server.Authority), HashAlgorithmName.SHA256);

    public static byte[] GetBytesToSign(string challenge, string address) =>
        Encoding.UTF8.GetBytes(challenge + "\n" + address);

    public void Dispose() => key.Dispose();
}
