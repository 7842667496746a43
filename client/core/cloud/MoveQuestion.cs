namespace Velmora.Client.Core;

/// <summary>
/// Nobody knows this device here, and it has accounts elsewhere. Whether one of those servers has moved here only its player can say: until then no
/// key of theirs is tried, and no new account is made.
/// </summary>
/// <param name="elsewhere">where its accounts are; none: this is their server, by its address or by his word, and doesn't know them</param>
public sealed class MoveQuestion(string[] elsewhere)
{
    readonly TaskCompletionSource<bool> answer = new();

    /// <summary>Whether he takes his account along.</summary>
    public Task<bool> Answer => answer.Task;

    /// <summary>Whoever only closes it loses nothing.</summary>
    public void ShowIn(PopUpUI popUp, Action quit)
    {
        const string fresh = "从头开始";
        if (elsewhere.Length == 0 || Cloud.IsAlone)
        {
            var question = elsewhere.Length == 0 ? "这个服务器不认识你的账号，要从头开始吗" : new Sentence("你的账号在{0}，这个游戏现在不连那里。要在这里从头开始吗", Places);
            popUp.ShowPopUp("提示", question, fresh, "退出游戏", () => answer.TrySetResult(false), quit);
        }
        else
            popUp.ShowPopUp("提示", new("这个服务器还不认识你，你的账号在{0}。如果是那个服务器换了地址，就带上账号", Places), fresh, "带上账号",
                () => Confirm(popUp, fresh), () => answer.TrySetResult(true));
        popUp.Warn();
    }

    /// <summary>From a new account no way leads back to the old one. Who thinks better of it is asked anew.</summary>
    void Confirm(PopUpUI popUp, string fresh)
    {
        popUp.ShowPopUp("提示", new("你的猫咪和金币会留在{0}，以后不再问。真的从头开始吗", Places), fresh, "返回", () => answer.TrySetResult(false));
        popUp.Warn();
    }

    string Places => string.Join(", ", elsewhere.Select(static home =>
        home == SignIn.ThisMachine ? MenuManager.Localization("这台电脑") : home.Replace($":{ServerAddress.Port}", "")));

    /// <summary>He has signed out, or signs in otherwise.</summary>
    public void Drop() => answer.TrySetException(new CloudException(Refused.NotSignedIn, "nobody waits for this answer any more"));
}
