namespace Velmora.Client;

/// <summary>
/// Asks whether to try again if the server doesn't respond, or doesn't return the player's rows. The client also tries
/// by itself, and the player can practise until a try succeeds. When the rows arrive, the question closes. Also asks
/// whether the player's server has moved.
/// </summary>
sealed class LoginRetryPrompt : Component
{
    /// <summary>
    /// Seconds without a response before the question appears, between two attempts, and between two questions.
    /// </summary>
    const float QuestionDelay = 6, RetryInterval = 5, QuestionInterval = 30;

    float untilQuestion;
    PopUpUI? question;
    MoveQuestion? closed;

    protected override void OnCreate() => App.Scheduler.Every(this, RetryInterval, RetryNow);

    /// <summary>Tries without asking, even while the player practises.</summary>
    void RetryNow()
    {
        if (question is not { IsShown: true } && LoginManager.Instance is { HasFailed: true } login)
            _ = login.TryAgain();
    }

    protected override void OnUpdate(float time)
    {
        if (LoginManager.Instance is not { } login) return;
        untilQuestion -= time;
        if (login.Device.MoveQuestion is { Answer.IsCompleted: false } move)
        {
            if ((move != closed || untilQuestion <= 0) && PopUpUI.GetOrCreate(Scene) is { IsShown: false } free)
                move.ShowIn(free, App.Close, () => (closed, untilQuestion) = (move, QuestionInterval));
            return;
        }
        // Another dialog has replaced the question before the player has answered.
        if (question is { IsShown: false }) (question, untilQuestion) = (null, QuestionDelay);
        bool isAway = login.HasFailed
            || !LoginManager.PlayerLoaded.IsCompleted && Cloud.UnansweredSeconds > QuestionDelay;
        // HasFailed is also false while another attempt runs, so the records must have arrived, too.
        if (question != null && !login.HasFailed && LoginManager.PlayerLoaded.IsCompleted)
        {
            question.Node.Visible = false;
            question = null;
        }
        if (question != null || !isAway || untilQuestion > 0) return;
        if (PopUpUI.GetOrCreate(Scene) is not { IsShown: false } popUp) return;
        question = popUp;
        popUp.ShowPopUp("提示", login.FailureReason ?? "连接超时，请重新加载", "重试", "退出游戏", () =>
        {
            (untilQuestion, question) = (QuestionInterval, null);
            if (login.HasFailed) _ = Cloud.RunAndLogErrors(() => Retry(login));
        }, App.Close, closed: () => (untilQuestion, question) = (QuestionInterval, null));
    }

    async Task Retry(LoginManager login)
    {
        bool isSignedIn = await login.TryAgain();
        if (isSignedIn || !login.HasFailed || IsDestroyed) return;
        MessagesUI.ShowToast(App, login.FailureReason ?? ErrorTexts.NoConnection);
    }
}
