namespace Velmora.Client;

/// <summary>
/// Nobody answers, or the player's record can't be had: he is asked whether to try again. From then on his game does so by itself, and he can
/// practise meanwhile. When it comes after all, the question goes. It also puts the one whether his server has moved.
/// </summary>
sealed class ServerQuestion : Component
{
    /// <summary>Seconds: of silence, from one try to the next, and in which he isn't asked again.</summary>
    const float Patience = 6, TryAgain = 5, Rest = 30;

    float rest;
    PopUpUI? question;
    MoveQuestion? closed;

    protected override void OnCreate() => App.Calls.Every(this, TryAgain, Try);

    /// <summary>Also while he practises.</summary>
    void Try()
    {
        if (question is not { IsShown: true } && LoginManager.Instance is { IsCutOff: true } login) _ = login.Again();
    }

    protected override void OnUpdate(float time)
    {
        if (LoginManager.Instance is not { } login) return;
        rest -= time;
        if (login.Device.Question is { Answer.IsCompleted: false } move)
        {
            if ((move != closed || rest <= 0) && PopUpUI.Of(Scene) is { IsShown: false } free)
                move.ShowIn(free, App.Close, () => (closed, rest) = (move, Rest));
            return;
        }
        // Something else has taken its place, or closed it: nobody has answered it.
        if (question is { IsShown: false }) (question, rest) = (null, Patience);
        bool isAway = login.IsCutOff || !LoginManager.Record.IsCompleted && Cloud.Silence > Patience;
        // A try that is under way hasn't succeeded yet.
        if (question != null && !login.IsCutOff && LoginManager.Record.IsCompleted)
        {
            question.Node.Visible = false;
            question = null;
        }
        if (question != null || !isAway || rest > 0 || PopUpUI.Of(Scene) is not { IsShown: false } popUp) return;
        question = popUp;
        popUp.ShowPopUp("提示", login.Refusal == Refused.OtherName ? Reason.OtherName : "连接超时，请重新加载", "重试", "退出游戏", () =>
        {
            (rest, question) = (Rest, null);
            if (login.IsCutOff) _ = Cloud.Alone(() => Retry(login));
        }, App.Close);
        popUp.MayClose(() => (rest, question) = (Rest, null));
    }

    async Task Retry(LoginManager login)
    {
        if (!await login.Again() && login.IsCutOff && !IsDestroyed) MessagesUI.Tell(App, login.Refusal == Refused.OtherName ? Reason.OtherName : Reason.NoLine);
    }
}
