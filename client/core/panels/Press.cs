namespace Velmora.Client.Core;

/// <summary>
/// What a player presses has one of three ends: he sees what came of it; it lies in the <see cref="Outbox"/>; or he reads here that
/// it didn't work out, wherever he is by then. Only what nobody has pressed runs by <see cref="Cloud.Alone"/>.
/// </summary>
public static class Press
{
    /// <summary>A tap starts something that the server answers. Until then the button is grey, so a second tap does nothing.</summary>
    public static void OnTap(this Widget button, Func<Task> work) => button.Clicked += () => _ = Run(button, work);

    /// <summary>The same for a list's rows, or one of their widgets: the others go on.</summary>
    public static void OnPress(this ScrollList rows, Func<int, Task> work, string? widget = null) =>
        rows.OnTap(entry => _ = Run(rows.Scene?.App, isAwaited => rows.Hold(entry, widget, isAwaited), () => work(entry)), widget);

    /// <param name="pressed">a button, never what others stand in: it alone takes no touch meanwhile</param>
    public static Task Run(Widget pressed, Func<Task> work) => Run(pressed.Scene?.App, isAwaited => pressed.Busy = isAwaited, work);

    /// <summary>A question's answer, which has gone with the question: everything else can be pressed on.</summary>
    public static Task Run(App app, Func<Task> work) => Run(app, static _ => { }, work);

    static async Task Run(App? app, Action<bool> sleep, Func<Task> work)
    {
        sleep(true);
        try { await work(); }
        catch (CloudException refusal)
        {
            Cloud.Log(refusal);
            if (app != null) MessagesUI.Tell(app, Reason.Of(refusal.Code));
        }
        catch (OperationCanceledException) { }          // the connection has been given up: the game ends
        catch (Exception fault) { Engine.Log.Error(fault.ToString()); }
        finally { sleep(false); }
    }
}
