using System.Buffers.Binary;
using System.Globalization;
using System.Runtime.CompilerServices;
using System.Security.Cryptography;
using System.Text;
using SkiaSharp;
using Velmora.Screen.Pictures;

namespace Velmora.Client.Core;

/// <summary>
/// Puts players' pictures from the network into widgets. What was fetched once stays on the device. Players write the addresses, and
/// whoever is asked for a picture learns who asks: only known hosts are.
/// </summary>
/// <param name="hosts">whose pictures are shown</param>
public sealed class AsyncImageDownload(HttpClient http, string folder, Func<string[]> hosts)
{
    const string DefaultAvatar = "avatar/cat";
    const int LargestFile = 4 << 20;

    static readonly PerGame<AsyncImageDownload> own = new(static () => new(
        new(new HttpClientHandler { AllowAutoRedirect = false }) { Timeout = TimeSpan.FromSeconds(8), MaxResponseContentBufferSize = LargestFile },
        HomePath.Of("ImageCache"), static () => Cloud.Edition.PictureHosts ?? []));

    readonly HashSet<string> loadFailUrls = [];

    /// <summary>On their way: whoever wants the same one waits with the others.</summary>
    readonly Dictionary<string, Task<SKImage?>> coming = [];

    // A row of a list may show somebody else by the time his picture arrives: only what was asked last for it counts.
    readonly ConditionalWeakTable<Widget, string> wanted = [];

    public static AsyncImageDownload Instance => own.Value;

    /// <summary>A row that isn't on the screen yet gets its picture once it is; one that has gone gets none.</summary>
    /// <param name="isLocal">the player's own picture, which is shown large</param>
    /// <param name="callback">runs when the picture shows, or the one for everybody in its place</param>
    public async void SetAsyncImage(string url, Widget image, bool isLocal = false, Action? callback = null)
    {
        if (image.IsDestroyed) return;
        if (isLocal && !url.StartsWith(RandomAvatarData.Own)) url = ImageMogr2Util.ConvertImageUrl(url.Split('?')[0], ImageMogr2Util.ImageMogrSize.SIZE_270);
        wanted.AddOrUpdate(image, url);
        if (image.Scene is not { } scene)
        {
            image.Attach(new OnceThere(() => SetAsyncImage(url, image, isLocal, callback)));
            return;
        }
        if (url.StartsWith(RandomAvatarData.Own))
        {
            // Players write these addresses: of the game's own pictures only the faces of its cats are meant.
            Show(RandomAvatarData.IsKnown(url) ? url : DefaultAvatar);
            return;
        }
        string name = Key(url).ToString(CultureInfo.InvariantCulture), file = Path.Combine(folder, name + ".png");
        var photos = scene.App.Art.Photos;
        if (photos.Has(name)) Show("photo/" + name);
        else if (!IsKnown(url) || loadFailUrls.Contains(url)) Show(DefaultAvatar);
        else
            try
            {
                if (!coming.TryGetValue(name, out var loading))
                    coming[name] = loading = Task.Run<SKImage?>(async () => Open(file) ?? await Download(url, file));
                var photo = await loading;
                if (photo == null) return;
                photos.Add(name, photo);
                if (isLocal) UserManager.Instance.AvatarSprite = "photo/" + name;
                Show("photo/" + name);
            }
            catch (Exception)                                      // other players write these addresses: none may do harm
            {
                loadFailUrls.Add(url);
                Show(DefaultAvatar);
            }
            finally { coming.Remove(name); }

        void Show(string look)
        {
            if (image.IsDestroyed || !wanted.TryGetValue(image, out var last) || last != url) return;
            image.Look = look;
            callback?.Invoke();
        }
    }

    bool IsKnown(string url) =>
        Uri.TryCreate(ImageMogr2Util.Secure(url), UriKind.Absolute, out var place) && place.Scheme == Uri.UriSchemeHttps && hosts().Contains(place.Host);

    sealed class OnceThere(Action then) : Component { protected override void OnCreate() => then(); }

    /// <summary>Null: it isn't there, or damaged, and is fetched anew.</summary>
    static SKImage? Open(string file)
    {
        try { return !File.Exists(file) ? null : Photos.Read(File.ReadAllBytes(file)); }
        catch (IOException) { return null; }
    }

    async Task<SKImage> Download(string url, string file)
    {
        var photo = Photos.Read(await http.GetByteArrayAsync(ImageMogr2Util.Secure(url))) ?? throw new IOException("this is no picture");
        Directory.CreateDirectory(folder);
        string fresh = Path.Combine(folder, Path.GetRandomFileName());          // the same one may be on its way twice
        await File.WriteAllBytesAsync(fresh, Photos.AsPng(photo));
        File.Move(fresh, file, true);
        return photo;
    }

    /// <summary>The same on every device and at every start.</summary>
    static int Key(string url) => BinaryPrimitives.ReadInt32LittleEndian(SHA1.HashData(Encoding.UTF8.GetBytes(url)));
}
