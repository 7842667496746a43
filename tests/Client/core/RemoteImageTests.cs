/*
 * Tests AsyncImageDownload, which shows avatars from the web in widgets. Host takes the place of
 * the network: its answers are tasks that a test completes, so the test decides in which order
 * they arrive. NewLoader combines it with a temporary cache folder and "pictures" as the only
 * permitted host, and Load turns the loader's callback into a task to await. The outcome is read
 * from Widget.Look, which starts with "photo/" for a loaded image and is "avatar/cat" if there is
 * none.
 */
using System.Net;
using SkiaSharp;
using Velmora.Screen.Pictures;

namespace Velmora.Client.Tests.Core;

public sealed class RemoteImageTests : IDisposable
{
    /// <summary>Serves images by URL. Each response waits until the test releases it.</summary>
    sealed class Host : HttpMessageHandler
    {
        /// <summary>
        /// A URL must be added before it is requested, or the answer is 404. An entry that isn't
        /// completed yet keeps its request waiting.
        /// </summary>
        public readonly Dictionary<string, TaskCompletionSource<byte[]>> Images = [];
        public readonly List<string> RequestedUrls = [];

        protected override async Task<HttpResponseMessage> SendAsync(HttpRequestMessage request,
            CancellationToken cancellation)
        {
            // Requests may run on several threads at once, and List doesn't support concurrent
            // additions.
            lock (RequestedUrls) RequestedUrls.Add(request.RequestUri!.ToString());
            return Images.TryGetValue(request.RequestUri!.ToString(), out var file)
                ? new() { Content = new ByteArrayContent(await file.Task) } : new(HttpStatusCode.NotFound);
        }
    }

    readonly TestScene test = new();
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    readonly Host host = new();

    public void Dispose()
    {
        test.Dispose();
        folder.Delete(true);
    }

    /// <summary>
    /// Loaders share the same host and folder, so a second loader finds the cached files of the
    /// first, and RequestedUrls covers both.
    /// </summary>
    AsyncImageDownload NewLoader() => new(new(host), folder.FullName, static () => ["pictures"]);

    /// <summary>
    /// Different sides give different files, which lets a test tell two images apart by their Look.
    /// </summary>
    static byte[] CreatePng(int side)
    {
        using var surface = SKSurface.Create(new SKImageInfo(side, side));
        return Photos.EncodeAsPng(surface.Snapshot());
    }

    Task Load(AsyncImageDownload loader, string url, Widget image, bool isLocalPlayer = false)
    {
        var completion = new TaskCompletionSource();
        // SetResult throws if it is called twice, so the loader may call back only once per load.
        loader.SetAsyncImage(url, image, isLocalPlayer, completion.SetResult);
        return Wait.For(completion.Task);
    }

    [Fact]
    public void Reused_row_shows_the_avatar_that_was_requested_last() => MainLoop.Run(async () =>
    {
        var loader = NewLoader();
        var row = test.Root.Add(new Widget());
        var otherRow = test.Root.Add(new Widget());
        string secondUrl = ImageMogr2Util.ConvertImageUrl("https://pictures/b", ImageMogr2Util.ImageMogrSize.SIZE_270);
        host.Images["https://pictures/a"] = new();
        host.Images[secondUrl] = new();
        bool isCalled = false;
        // The next call for the same row replaces this request, so its callback must never run.
        loader.SetAsyncImage("http://pictures/a", row, callback: () => isCalled = true);
        var secondLoad = Load(loader, "http://pictures/b?huge", row, isLocalPlayer: true);
        // Another row waits for the same image. When this load is over, the late answer for a has
        // been handled, and only then does it mean something that the first row is unchanged.
        var otherLoad = Load(loader, "http://pictures/a", otherRow);
        // b is answered before a, so the outdated image arrives last, which is the order in which
        // it could overwrite the newer one.
        host.Images[secondUrl].SetResult(CreatePng(4));
        await secondLoad;
        string secondLook = row.Look;
        host.Images["https://pictures/a"].SetResult(CreatePng(8));
        await otherLoad;
        // The load of b was marked as the local player's, so it has to set AvatarSprite too.
        Assert.Equal((secondLook, secondLook), (row.Look, UserManager.Instance.AvatarSprite));
        Assert.False(isCalled);
        Assert.StartsWith("photo/", otherRow.Look);
        Assert.NotEqual(secondLook, otherRow.Look);

        // The image now comes from memory. After a restart, it comes from the cache on the device.
        int requestCount = host.RequestedUrls.Count;
        await Load(loader, "http://pictures/a", row);
        Assert.Equal(otherRow.Look, row.Look);
        using var restartedScene = new TestScene();
        var image = restartedScene.Root.Add(new Widget());
        await Load(NewLoader(), "http://pictures/a", image);
        // The count is compared after both loads, so neither of them may have reached the host.
        Assert.Equal((otherRow.Look, requestCount), (image.Look, host.RequestedUrls.Count));
    });

    [Fact]
    public void Avatar_that_cannot_be_loaded_is_requested_only_once() => MainLoop.Run(async () =>
    {
        var loader = NewLoader();
        var image = test.Root.Add(new Widget());
        host.Images["https://pictures/text"] = new();
        // Three bytes that aren't an image: the request succeeds, but decoding fails.
        host.Images["https://pictures/text"].SetResult([1, 2, 3]);
        string[] urls = ["https://pictures/none", "https://pictures/text", "no address", "https://pictures/none"];
        foreach (string url in urls)
        {
            // Clears the look left by the previous URL, so the assertion shows that this load set
            // it.
            image.Look = "";
            await Load(loader, url, image);
            Assert.Equal("avatar/cat", image.Look);
        }
        // "none" gets a 404 and "text" can't be decoded, which makes two requests. "no address"
        // isn't a URL, and the second "none" is answered from the remembered failure.
        Assert.Equal(2, host.RequestedUrls.Count);
        Assert.Empty(folder.GetFiles());
    });

    /// <summary>
    /// Players choose the URLs of their avatars. The host of an avatar learns the IP address of everybody who loads it.
    /// </summary>
    [Fact]
    public void Avatars_are_never_requested_from_unknown_hosts() => MainLoop.Run(async () =>
    {
        var loader = NewLoader();
        var image = test.Root.Add(new Widget());
        // The last two contain the permitted name without being that host: "pictures.evil" only
        // begins with it, and in "pictures@evil" it is the user name before the host "evil".
        string[] urls =
            ["https://evil/cat.png", "http://evil/cat.png", "https://pictures.evil/a", "https://pictures@evil/a"];
        foreach (string url in urls)
        {
            image.Look = "";
            await Load(loader, url, image);
            Assert.Equal("avatar/cat", image.Look);
        }
        Assert.Empty(host.RequestedUrls);
    });

    [Fact]
    public void Avatar_loads_when_its_row_joins_a_scene_and_never_for_a_destroyed_row() => MainLoop.Run(async () =>
    {
        var loader = NewLoader();
        var rowWithoutScene = new Widget();
        var destroyedRow = test.Root.Add(new Widget());
        host.Images["https://pictures/a"] = new();
        host.Images["https://pictures/a"].SetResult(CreatePng(4));
        destroyedRow.Destroy();
        // The callback would change the look, so the empty look at the end rules out both an image
        // and a call.
        loader.SetAsyncImage("https://pictures/a", destroyedRow, callback: () => destroyedRow.Look = "called");
        var load = Load(loader, "https://pictures/a", rowWithoutScene);
        // The image is already available at the host, so only the missing scene holds the request
        // back.
        Assert.Empty(host.RequestedUrls);
        test.Root.Add(rowWithoutScene);
        await load;
        Assert.StartsWith("photo/", rowWithoutScene.Look);
        Assert.Equal("", destroyedRow.Look);
    });

    [Fact]
    public void Avatar_urls_request_a_small_image_over_https()
    {
        string url = ImageMogr2Util.ConvertImageUrl("http://a/b", ImageMogr2Util.ImageMogrSize.SIZE_270);
        Assert.Equal("https://a/b?imageMogr2/auto-orient/strip/thumbnail/!270x270r/gravity/Center/crop/270x270"
            + "/format/jpg/interlace/1/quality/80", url);
        // 7 isn't a defined size: the address still changes to https, but nothing follows the
        // question mark.
        Assert.Equal("https://a/b?", ImageMogr2Util.ConvertImageUrl("https://a/b", (ImageMogr2Util.ImageMogrSize)7));
    }
}
