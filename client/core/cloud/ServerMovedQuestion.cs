namespace Velmora.Client.Core;

/// <summary>
/// Asks players whether their server has moved to this address. The question appears if this server knows none of the
/// device's accounts. Until the player answers, the client tries no other key and creates no account.
/// </summary>
/// <param name="otherServers">
/// the addresses of the servers where the device has accounts; empty if the device has an account for this server that
/// the server doesn't know
/// </param>
public sealed class ServerMovedQuestion(string[] otherServers)
{
    readonly TaskCompletionSource<bool> answer = new();

    /// <summary>Whether the player keeps their account, because the server has moved.</summary>
    public Task<bool> Answer => answer.Task;

    /// <param name="onClosed">runs if the player closes the question without an answer</param>
    public void ShowIn(PopUpUI popUp, Action quit, Action onClosed)
    {
        const string startOver = "从头开始";
        if (otherServers.Length == 0 || Cloud.HasOwnServer)
        {
            // Starting from scratch needs no confirmation here, because the player doesn't lose an account.
            var question = otherServers.Length == 0 ? "这个服务器不认识你的账号，要从头开始吗"
                : new LocalizedText("你的账号在{0}，这个游戏现在不连那里。要在这里从头开始吗", ServerNames);
            popUp.ShowPopUp("提示", question, startOver, "退出游戏", () => answer.TrySetResult(false), quit, onClosed);
            return;
        }
        popUp.ShowPopUp("提示", new("这个服务器还不认识你，你的账号在{0}。如果是那个服务器换了地址，就带上账号", ServerNames), startOver, "带上账号",
            () => Confirm(popUp, startOver), () => answer.TrySetResult(true), onClosed);
        popUp.HighlightCancel();
    }

    /// <summary>
    /// Asks for confirmation, because players who start from scratch here can't return to the old account. If they
    /// cancel, the first question appears again.
    /// </summary>
    void Confirm(PopUpUI popUp, string startOver)
    {
        popUp.ShowPopUp("提示", new("你的猫咪和金币会留在{0}，以后不再问。真的从头开始吗", ServerNames), startOver, "返回",
            () => answer.TrySetResult(false));
        popUp.HighlightCancel();
    }

    string ServerNames =>
        string.Join(", ", otherServers.Select(static home => home.Replace($":{ServerAddress.Port}", "")));

    /// <summary>Withdraws the question, because the player has signed out or signs in another way.</summary>
    public void Withdraw() =>
        answer.TrySetException(new CloudException(CloudError.NotSignedIn, "the question was withdrawn"));
}
