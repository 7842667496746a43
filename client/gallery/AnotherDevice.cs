using Velmora.Screen.Storage;

namespace Velmora.Client.Gallery;

/// <summary>
/// A second client of the same player. It shows only what the server has stored.
/// </summary>
static class AnotherDevice
{
    const int RetryMilliseconds = 10;

    /// <param name="preferences">the preferences file of the first device</param>
    /// <param name="secrets">the file with the keys of the first device</param>
    /// <param name="signIn">signs the player in; null to sign in at once</param>
    /// <param name="interceptor">see <see cref="Connection.Interceptor"/></param>
    public static async Task<T> Run<T>(string preferences, string secrets, Uri[] servers, Func<App, Task<T>> readState,
        Func<App, LoginManager, Task>? signIn = null,
        Func<Envelope, Func<Task<Response>>, Task<Response>>? interceptor = null)
    {
        string settings = Copy(preferences);
        string keys = Copy(secrets);
        var clock = DateTimeUtil.Clock;
        var edition = Cloud.Edition;
        var signInTime = UserManager.Instance.SignedInAt;
        GameInstance.StartNew();
        DateTimeUtil.Clock = clock;
        Cloud.Edition = edition;
        await using var connection = new Connection(servers) { Interceptor = interceptor
            ?? (static (_, send) => send()) };
        Cloud.Connection = connection;
        using var device = new App(new Preferences(settings), silent: true);
        LocalizationUtil.Use(device.Texts);
        var login = new LoginManager(new(new Secrets(keys)), device.Preferences);
        if (signIn != null) await signIn(device, login);
        else
            while (!await login.TryAgain()) await Task.Delay(RetryMilliseconds);
        // Players can claim the rewards of a past day until their next sign-in. This sign-in must not count as one.
        UserManager.Instance.SignedInAt = signInTime;
        var result = await readState(device);
        await login.SignOut();
        return result;
    }

    static string Copy(string file)
    {
        string copy = Path.Combine(Path.GetDirectoryName(file)!, "another-" + Path.GetFileName(file));
        File.Copy(file, copy, overwrite: true);
        return copy;
    }
}
