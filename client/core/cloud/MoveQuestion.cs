namespace Velmora.Client.Core;

/// <summary>
/// This server doesn't know the device, which has accounts at other servers. Only the player can say whether one of those has moved here. Until then
/// none of their keys is tried, and no new account is created.
/// </summary>
/// <param name="elsewhere">the addresses of those servers. Empty: it should be this one, and it doesn't know the account</param>
public sealed class MoveQuestion(string[] elsewhere)
{
    readonly TaskCompletionSource<bool> answer = new();

    /// <summary>Whether the player takes the account along.</summary>
    public Task<bool> Answer => answer.Task;

    /// <param name="closed">runs if the player closes the question without an answer</param>
    public void ShowIn(PopUpUI popUp, Action quit, Action closed)
    {
        const string fresh = "从头开始";
        if (elsewhere.Length == 0 || Cloud.HasOwnServer)
        {
            // The other account stays where it is, so starting here loses nothing.
            var question = elsewhere.Length == 0 ? "这个服务器不认识你的账号，要从头开始吗" : new LocalizedText("你的账号在{0}，这个游戏现在不连那里。要在这里从头开始吗", Places);
            popUp.ShowPopUp("提示", question, fresh, "退出游戏", () => answer.TrySetResult(false), quit);
            popUp.MayClose(closed);
            return;
        }
        popUp.ShowPopUp("提示", new("这个服务器还不认识你，你的账号在{0}。如果是那个服务器换了地址，就带上账号", Places), fresh, "带上账号",
            () => Confirm(popUp, fresh), () => answer.TrySetResult(true));
        popUp.HighlightCancel();
    }

    /// <summary>If the server has moved here, no way leads from a new account back to the old one. Players who change their mind are asked again.</summary>
    void Confirm(PopUpUI popUp, string fresh)
    {
        popUp.ShowPopUp("提示", new("你的猫咪和金币会留在{0}，以后不再问。真的从头开始吗", Places), fresh, "返回", () => answer.TrySetResult(false));
        popUp.HighlightCancel();
    }

    string Places => string.Join(", ", elsewhere.Select(static home => home.Replace($":{ServerAddress.Port}", "")));

    /// <summary>The player has signed out, or signs in differently.</summary>
    public void Drop() => answer.TrySetException(new CloudException(CloudError.NotSignedIn, "nobody waits for this answer any more"));
}
