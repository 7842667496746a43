using Velmora.Screen.Storage;

namespace Velmora.Client.Gallery;

/// <summary>
/// A game that the same player has just begun elsewhere. It knows nothing of him but what the server has written down, and so what it
/// shows is what holds.
/// </summary>
static class AnotherDevice
{
    const int Glance = 10;

    /// <param name="preferences">the file of what the first device remembers</param>
    /// <param name="secrets">the file of its keys</param>
    /// <param name="arrive">how he gets in; null: at once</param>
    /// <param name="way">see <see cref="Connection.Road"/></param>
    public static async Task<T> Look<T>(string preferences, string secrets, Uri[] servers, Func<App, Task<T>> look,
        Func<App, LoginManager, Task>? arrive = null, Func<Envelope, Func<Task<Answer>>, Task<Answer>>? way = null)
    {
        string settings = Copy(preferences), keys = Copy(secrets);
        var (clock, edition, begun) = (DateTimeUtil.Clock, Cloud.Edition, UserManager.Instance.Begun);
        Game.Begin();
        (DateTimeUtil.Clock, Cloud.Edition) = (clock, edition);
        await using var road = Cloud.Connection = new(servers) { Road = way ?? (static (_, send) => send()) };
        using var device = new App(new Preferences(settings), silent: true);
        LocalizationUtil.Use(device.Texts);
        var login = new LoginManager(new(new Secrets(keys)), device.Preferences);
        if (arrive != null) await arrive(device, login);
        else while (!await login.Again()) await Task.Delay(Glance);
        UserManager.Instance.Begun = begun;         // what stood open when a day or a season ended stays until he signs in anew
        var seen = await look(device);
        await login.Leave();
        return seen;
    }

    static string Copy(string file)
    {
        string copy = Path.Combine(Path.GetDirectoryName(file)!, "another-" + Path.GetFileName(file));
        File.Copy(file, copy, overwrite: true);
        return copy;
    }
}
