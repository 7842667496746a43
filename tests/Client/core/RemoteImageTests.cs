using System.Net;
using SkiaSharp;
using Velmora.Screen.Pictures;

namespace Velmora.Client.Tests.Core;

public sealed class RemoteImageTests : IDisposable
{
    /// <summary>Serves images by URL. Each response waits until the test releases it.</summary>
    sealed class Host : HttpMessageHandler
    {
        public readonly Dictionary<string, TaskCompletionSource<byte[]>> Files = [];
        public readonly List<string> Requested = [];

        protected override async Task<HttpResponseMessage> SendAsync(HttpRequestMessage request,
            CancellationToken cancellation)
        {
            lock (Requested) Requested.Add(request.RequestUri!.ToString());
            return Files.TryGetValue(request.RequestUri!.ToString(), out var file)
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

    AsyncImageDownload NewLoader() => new(new(host), folder.FullName, static () => ["pictures"]);

    static byte[] Picture(int side)
    {
        using var surface = SKSurface.Create(new SKImageInfo(side, side));
        return Photos.AsPng(surface.Snapshot());
    }

    Task Load(AsyncImageDownload loader, string url, Widget image, bool isLocal = false)
    {
        var done = new TaskCompletionSource();
        loader.SetAsyncImage(url, image, isLocal, done.SetResult);
        return Wait.For(done.Task);
    }

    [Fact]
    public void Avatar_in_a_reused_row_is_the_one_that_was_requested_last() => MainLoop.Run(async () =>
    {
        var loader = NewLoader();
        var row = test.Root.Add(new Widget());
        var other = test.Root.Add(new Widget());
        string own = ImageMogr2Util.ConvertImageUrl("https://pictures/b", ImageMogr2Util.ImageMogrSize.SIZE_270);
        host.Files["https://pictures/a"] = new();
        host.Files[own] = new();
        bool isCalled = false;
        loader.SetAsyncImage("http://pictures/a", row, callback: () => isCalled = true);
        var second = Load(loader, "http://pictures/b?huge", row, isLocal: true);
        var same = Load(loader, "http://pictures/a", other);
        host.Files[own].SetResult(Picture(4));
        await second;
        string shown = row.Look;
        host.Files["https://pictures/a"].SetResult(Picture(8));
        await same;
        Assert.Equal((shown, shown), (row.Look, UserManager.Instance.AvatarSprite));
        Assert.False(isCalled);
        Assert.StartsWith("photo/", other.Look);
        Assert.NotEqual(shown, other.Look);

        // The image now comes from memory. After a restart, it comes from the cache on the device.
        int requestCount = host.Requested.Count;
        await Load(loader, "http://pictures/a", row);
        Assert.Equal(other.Look, row.Look);
        using var later = new TestScene();
        var image = later.Root.Add(new Widget());
        await Load(NewLoader(), "http://pictures/a", image);
        Assert.Equal((other.Look, requestCount), (image.Look, host.Requested.Count));
    });

    [Fact]
    public void Avatar_that_cannot_be_loaded_is_requested_only_once() => MainLoop.Run(async () =>
    {
        var loader = NewLoader();
        var image = test.Root.Add(new Widget());
        host.Files["https://pictures/text"] = new();
        host.Files["https://pictures/text"].SetResult([1, 2, 3]);
        string[] urls = ["https://pictures/none", "https://pictures/text", "no address", "https://pictures/none"];
        foreach (string url in urls)
        {
            image.Look = "";
            await Load(loader, url, image);
            Assert.Equal("avatar/cat", image.Look);
        }
        Assert.Equal(2, host.Requested.Count);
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
        string[] urls =
            ["https://his/cat.png", "http://his/cat.png", "https://pictures.his/a", "https://pictures@his/a"];
        foreach (string url in urls)
        {
            image.Look = "";
            await Load(loader, url, image);
            Assert.Equal("avatar/cat", image.Look);
        }
        Assert.Empty(host.Requested);
    });

    [Fact]
    public void Avatar_loads_when_its_row_joins_a_scene_and_never_for_a_destroyed_row() => MainLoop.Run(async () =>
    {
        var loader = NewLoader();
        var early = new Widget();
        var gone = test.Root.Add(new Widget());
        host.Files["https://pictures/a"] = new();
        host.Files["https://pictures/a"].SetResult(Picture(4));
        gone.Destroy();
        loader.SetAsyncImage("https://pictures/a", gone, callback: () => gone.Look = "called");
        var shown = Load(loader, "https://pictures/a", early);
        Assert.Empty(host.Requested);
        test.Root.Add(early);
        await shown;
        Assert.StartsWith("photo/", early.Look);
        Assert.Equal("", gone.Look);
    });

    [Fact]
    public void Avatar_urls_request_a_small_image_over_https()
    {
        string small = ImageMogr2Util.ConvertImageUrl("http://a/b", ImageMogr2Util.ImageMogrSize.SIZE_270);
        Assert.Equal("https://a/b?imageMogr2/auto-orient/strip/thumbnail/!270x270r/gravity/Center/crop/270x270"
            + "/format/jpg/interlace/1/quality/80", small);
        Assert.Equal("https://a/b?", ImageMogr2Util.ConvertImageUrl("https://a/b", (ImageMogr2Util.ImageMogrSize)7));
    }
}
