namespace Velmora.Client;

/// <summary>
/// Asks whether to try again if the server doesn't respond, or doesn't return the player's rows. The client also tries by itself, and the player can
/// practise meanwhile. When the rows arrive, the question closes. Also asks whether the player's server has moved.
/// </summary>
sealed class LoginRetryPrompt : Component
{
    /// <summary>Seconds: of silence before the question, between two tries, and between two questions.</summary>
    const float Patience = 6, TryAgain = 5, Rest = 30;

    float rest;
    PopUpUI? question;
    MoveQuestion? closed;

    protected override void OnCreate() => App.Scheduler.Every(this, TryAgain, Try);

    /// <summary>Also runs while the player practises.</summary>
    void Try()
    {
        if (question is not { IsShown: true } && LoginManager.Instance is { HasFailed: true } login) _ = login.TryAgain();
    }

    protected override void OnUpdate(float time)
    {
        if (LoginManager.Instance is not { } login) return;
        rest -= time;
        if (login.Device.MoveQuestion is { Answer.IsCompleted: false } move)
        {
            if ((move != closed || rest <= 0) && PopUpUI.GetOrCreate(Scene) is { IsShown: false } free)
                move.ShowIn(free, App.Close, () => (closed, rest) = (move, Rest));
            return;
        }
        // Something else has replaced or closed it, and it has no answer.
        if (question is { IsShown: false }) (question, rest) = (null, Patience);
        bool isAway = login.HasFailed || !LoginManager.PlayerLoaded.IsCompleted && Cloud.UnansweredSeconds > Patience;
        // A running try hasn't succeeded yet.
        if (question != null && !login.HasFailed && LoginManager.PlayerLoaded.IsCompleted)
        {
            question.Node.Visible = false;
            question = null;
        }
        if (question != null || !isAway || rest > 0 || PopUpUI.GetOrCreate(Scene) is not { IsShown: false } popUp) return;
        question = popUp;
        popUp.ShowPopUp("提示", login.Refusal == CloudError.WrongHostName ? ErrorTexts.OtherName : "连接超时，请重新加载", "重试", "退出游戏", () =>
        {
            (rest, question) = (Rest, null);
            if (login.HasFailed) _ = Cloud.RunAndLogErrors(() => Retry(login));
        }, App.Close);
        popUp.MayClose(() => (rest, question) = (Rest, null));
    }

    async Task Retry(LoginManager login)
    {
        if (!await login.TryAgain() && login.HasFailed && !IsDestroyed)
            MessagesUI.ShowToast(App, login.Refusal == CloudError.WrongHostName ? ErrorTexts.OtherName : ErrorTexts.NoConnection);
    }
}
