namespace Velmora.Client.Core;

/// <summary>
/// What a player presses has one of three ends: he sees what came of it; it lies in the <see cref="Outbox"/>; or he reads here that
/// it didn't work out, wherever he is by then. Only what nobody has pressed runs by <see cref="Cloud.Alone"/>.
/// </summary>
public static class Press
{
    public const string NoLine = "没连上服务器，请再试一次";

    /// <summary>A tap starts something that the server answers. Until then the button is grey, so a second tap does nothing.</summary>
    public static void OnTap(this Widget button, Func<Task> work) => button.Clicked += () => _ = Run(button, work);

    /// <summary>The same for a list's rows, or one of their widgets.</summary>
    public static void OnPress(this Rows rows, Func<int, Task> work, string? widget = null) => rows.OnTap(entry => _ = Run(rows, () => work(entry)), widget);

    /// <param name="pressed">takes no other touch meanwhile</param>
    public static async Task Run(Node pressed, Func<Task> work)
    {
        var app = pressed.Scene?.App;
        pressed.Busy = true;
        try { await work(); }
        catch (CloudException refusal)
        {
            Cloud.Log(refusal);
            if (app != null) MessagesUI.Tell(app, Words(refusal));
        }
        catch (OperationCanceledException) { }          // the connection has been given up: the game ends
        catch (Exception fault) { Simulation.Log.Error(fault.ToString()); }
        finally { pressed.Busy = false; }
    }

    static string Words(CloudException refusal) => refusal.Code switch
    {
        Refused.NotSignedIn => "",                      // he has signed out meanwhile
        Refused.NoAnswer => NoLine,
        _ => "服务器繁忙，请稍后再试"
    };
}
