namespace Velmora.Client.Core;

/// <summary>
/// What a player says to others leaves its field as soon as it is on its way. What they wouldn't get stays where it was typed, so he can put it
/// differently, or try again. All fields to talk in send by this:
/// <code>field.Sent += _ => field.Say(Send);</code>
/// </summary>
static class Speech
{
    /// <param name="send">answers whether it is on its way; otherwise he has been told why not</param>
    /// <returns>the field is empty now</returns>
    public static bool Say(this TextField field, Func<string, bool> send)
    {
        string text = field.Text;
        if (!string.IsNullOrWhiteSpace(text) && (SensitiveWordsManager.Instance?.StringCheckAndReplace(text) == "" || !send(text))) return false;
        if (text != "") field.Set("");
        return true;
    }

    public static bool Say(this TextField field, Action<string> send) => field.Say(text =>
    {
        send(text);
        return true;
    });
}
