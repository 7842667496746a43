using System.Buffers.Binary;
using System.Globalization;
using System.Runtime.CompilerServices;
using System.Security.Cryptography;
using System.Text;
using SkiaSharp;
using Velmora.Screen.Pictures;

namespace Velmora.Client.Core;

/// <summary>
/// Loads players' avatars from the network into widgets and caches them on the device. Players choose the URLs. A host
/// learns the IP address of every client that loads an avatar, so only known hosts are allowed.
/// </summary>
/// <param name="hosts">the allowed host names</param>
public sealed class AsyncImageDownload(HttpClient http, string folder, Func<string[]> hosts)
{
    const string DefaultAvatar = "avatar/cat";
    const int MaxFileSize = 4 << 20;

    static readonly PerGame<AsyncImageDownload> instance = new(static () => new(
        new(new HttpClientHandler { AllowAutoRedirect = false })
        {
            Timeout = TimeSpan.FromSeconds(8),
            MaxResponseContentBufferSize = MaxFileSize
        },
        UserFolder.Combine("ImageCache"), static () => Cloud.Edition.PictureHosts ?? []));

    readonly HashSet<string> loadFailUrls = [];

    /// <summary>Downloads in progress. Several widgets may wait for one download.</summary>
    readonly Dictionary<string, Task<SKImage>> downloads = [];

    // A list row may show another player by the time an avatar arrives, so only the last URL for each widget counts.
    readonly ConditionalWeakTable<Widget, string> lastUrls = [];

    public static AsyncImageDownload Instance => instance.Value;

    /// <summary>Shows an avatar. If the widget isn't in a scene yet, loading starts when it is added to one.</summary>
    /// <param name="isLocal">whether it is the player's own avatar, which is shown large</param>
    /// <param name="callback">runs when the avatar, or the default one in its place, is shown</param>
    public async void SetAsyncImage(string url, Widget image, bool isLocal = false, Action? callback = null)
    {
        if (image.IsDestroyed) return;
        if (isLocal && !url.StartsWith(RandomAvatarData.AddressPrefix))
            url = ImageMogr2Util.ConvertImageUrl(url.Split('?')[0], ImageMogr2Util.ImageMogrSize.SIZE_270);
        lastUrls.AddOrUpdate(image, url);
        if (image.Scene is not { } scene)
        {
            image.Attach(new CreationCallback(() => SetAsyncImage(url, image, isLocal, callback)));
            return;
        }
        if (url.StartsWith(RandomAvatarData.AddressPrefix))
        {
            // Players choose these addresses. Only the heroes' faces are allowed, not all built-in images.
            Show(RandomAvatarData.IsKnown(url) ? url : DefaultAvatar);
            return;
        }
        string name = Hash(url).ToString(CultureInfo.InvariantCulture);
        string file = Path.Combine(folder, name + ".png");
        var photos = scene.App.Art.Photos;
        if (photos.Has(name)) Show("photo/" + name);
        else if (!IsAllowed(url) || loadFailUrls.Contains(url)) Show(DefaultAvatar);
        else
            try
            {
                if (!downloads.TryGetValue(name, out var download))
                {
                    download = Task.Run(async () => Open(file) ?? await Download(url, file));
                    downloads[name] = download;
                }
                var photo = await download;
                photos.Add(name, photo);
                if (isLocal) UserManager.Instance.AvatarSprite = "photo/" + name;
                Show("photo/" + name);
            }
            catch (Exception)                                      // players choose the URLs, so expect any error
            {
                loadFailUrls.Add(url);
                Show(DefaultAvatar);
            }
            finally { downloads.Remove(name); }

        void Show(string look)
        {
            if (image.IsDestroyed || !lastUrls.TryGetValue(image, out var lastUrl) || lastUrl != url) return;
            image.Look = look;
            callback?.Invoke();
        }
    }

    bool IsAllowed(string url) =>
        Uri.TryCreate(ImageMogr2Util.UseHttps(url), UriKind.Absolute, out var address)
            && address.Scheme == Uri.UriSchemeHttps && hosts().Contains(address.Host);

    sealed class CreationCallback(Action callback) : Component { protected override void OnCreate() => callback(); }

    /// <summary>Returns null if the file is missing or damaged. It is then downloaded again.</summary>
    static SKImage? Open(string file)
    {
        try { return !File.Exists(file) ? null : Photos.Read(File.ReadAllBytes(file)); }
        catch (IOException) { return null; }
    }

    async Task<SKImage> Download(string url, string file)
    {
        byte[] response = await http.GetByteArrayAsync(ImageMogr2Util.UseHttps(url));
        var photo = Photos.Read(response) ?? throw new IOException("the response is not an image");
        Directory.CreateDirectory(folder);
        // The same avatar may be downloaded twice at once, so each download writes its own file first.
        string temporaryFile = Path.Combine(folder, Path.GetRandomFileName());
        await File.WriteAllBytesAsync(temporaryFile, Photos.EncodeAsPng(photo));
        File.Move(temporaryFile, file, true);
        return photo;
    }

    /// <summary>Returns a hash that is the same on every device and after every start.</summary>
    static int Hash(string url) => BinaryPrimitives.ReadInt32LittleEndian(SHA1.HashData(Encoding.UTF8.GetBytes(url)));
}
