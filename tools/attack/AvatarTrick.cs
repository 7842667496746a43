using System.Net;
using Velmora.Client.Core;
using Velmora.Screen;
using Velmora.Screen.Nodes;
using Velmora.Screen.Scenes;

namespace Velmora.Tools;

/// <summary>
/// A player uses an avatar on their own web server. If other clients downloaded it, that server would learn their IP
/// addresses.
/// </summary>
sealed class AvatarTrick : HttpMessageHandler
{
    const string PictureUrl = "https://attacker.example/cat.png";

    sealed class EmptyScene : Scene;

    bool isRequested;

    protected override Task<HttpResponseMessage> SendAsync(HttpRequestMessage request, CancellationToken end)
    {
        isRequested = true;
        return Task.FromResult(new HttpResponseMessage(HttpStatusCode.NotFound));
    }

    public static async Task<string?> Show(Uri server)
    {
        await using var attacker = await Tricks.Enter(server);
        await using var victim = await Tricks.Enter(server);
        await attacker.Request(new LoadPlayer());
        await Tricks.IsAccepted(attacker,
            new SaveSettings(Account.Class, new Fields { [nameof(Account.userAvatar)] = PictureUrl }));
        var rows = await victim.Request(new GetPlayersRows(Account.Class, attacker.SignedIn!.User.Id));
        using var trick = new AvatarTrick();
        using var http = new HttpClient(trick);
        using var app = new App(silent: true);
        var scene = new EmptyScene();
        var avatarShown = new TaskCompletionSource();
        app.Scenes.Load(scene);
        var download = new AsyncImageDownload(http, "", static () => Cloud.Edition.PictureHosts ?? []);
        var avatar = new Row(rows.Single()).As<Account>().userAvatar;
        download.SetAsyncImage(avatar, scene.Root.Add(new Widget()), callback: avatarShown.SetResult);
        await avatarShown.Task;
        return trick.isRequested ? "the IP addresses of all players who see the avatar" : null;
    }
}
