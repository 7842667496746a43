namespace Velmora.Client;

/// <summary>Nobody answers, or the player's record can't be had: he is asked whether to try again. When it comes after all, the question goes.</summary>
sealed class ServerQuestion : Component
{
    /// <summary>Seconds of silence; and in which he isn't asked again.</summary>
    const float Patience = 6;

    float rest, aside;
    PopUpUI? question;

    protected override void OnUpdate(float time)
    {
        if (LoginManager.Instance is not { } login) return;
        (rest, aside) = (rest - time, aside - time);
        // Something else has taken its place, or closed it: nobody has answered it.
        if (question is { IsShown: false }) (question, aside) = (null, Patience);
        bool isAway = login.IsCutOff || !LoginManager.Record.IsCompleted && Cloud.Silence > Patience;
        if (question != null && !isAway)
        {
            question.Node.Visible = false;
            question = null;
        }
        if (question != null || !isAway || aside > 0 || rest > 0 && !login.IsCutOff || PopUpUI.Of(Scene) is not { IsShown: false } popUp) return;
        question = popUp;
        popUp.ShowPopUp("提示", "连接超时，请重新加载", "重试", "退出游戏", () =>
        {
            (rest, question) = (Patience, null);
            if (login.IsCutOff) _ = login.Again();
        }, App.Close);
    }
}
