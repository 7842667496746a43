namespace Velmora.Client.Core;

/// <summary>
/// Sends what a player has typed for other players, and clears the field. Rejected text stays in the field, so that the
/// player can change it or try again. All chat fields use this:
/// <code>field.Submitted += _ => field.SendText(Send);</code>
/// </summary>
static class ChatInput
{
    /// <param name="send">returns whether the text was accepted; if not, it must show the player the reason</param>
    /// <returns>whether the field is empty now</returns>
    public static bool SendText(this TextField field, Func<string, bool> send)
    {
        string text = field.Text;
        if (!string.IsNullOrWhiteSpace(text))
        {
            if (SensitiveWordsManager.Instance?.StringCheckAndReplace(text) == "") return false;
            if (!send(text)) return false;
        }
        if (text != "") field.Set("");
        return true;
    }

    public static bool SendText(this TextField field, Action<string> send) => field.SendText(text =>
    {
        send(text);
        return true;
    });
}
