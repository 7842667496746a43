namespace Velmora.Client.Core;

/// <summary>
/// Runs an action that a player started with a tap. If the action fails, a message on the current screen says so, even
/// if the player has changed to another screen. For actions that start without a tap, use
/// <see cref="Cloud.RunAndLogErrors"/>.
/// </summary>
public static class PressHandler
{
    /// <summary>Runs an action at each tap. The button is disabled until the action has ended.</summary>
    public static void OnTapAsync(this Widget button, Func<Task> work) => button.Clicked += () => _ = Run(button, work);

    /// <summary>Runs an action for a tap on a list row or on one of its widgets. The other rows stay enabled.</summary>
    public static void OnTapAsync(this ScrollList rows, Func<int, Task> work, string? widget = null) =>
        rows.OnTap(entry =>
            _ = Run(rows.Scene?.App, isBusy => rows.SetBusy(entry, widget, isBusy), () => work(entry)), widget);

    /// <param name="button">
    /// the button to disable while the action runs; not a container, because that would disable its children, too
    /// </param>
    public static Task Run(Widget button, Func<Task> work) =>
        Run(button.Scene?.App, isBusy => button.Busy = isBusy, work);

    /// <summary>
    /// Runs the action for an answer to a question. The answer closes the question, so there is no button to disable.
    /// </summary>
    public static Task Run(App app, Func<Task> work) => Run(app, static _ => { }, work);

    static async Task Run(App? app, Action<bool> setBusy, Func<Task> work)
    {
        setBusy(true);
        try { await work(); }
        catch (CloudException exception)
        {
            Cloud.Log(exception);
            if (app != null) MessagesUI.ShowToast(app, ErrorTexts.GetMessage(exception.Code));
        }
        catch (OperationCanceledException) { }          // the connection has been closed because the client exits
        catch (Exception error) { Engine.Log.Error(error.ToString()); }
        finally { setBusy(false); }
    }
}
