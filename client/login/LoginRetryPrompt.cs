namespace Velmora.Client;

/// <summary>
/// Asks the player whether to retry if the server doesn't respond, or doesn't return the player's rows. The client also
/// retries by itself, and the player can practise until it succeeds. The question closes when the rows have arrived.
/// Also asks whether the player's server has moved, and signs in again if the server has ended the player's session.
/// </summary>
sealed class LoginRetryPrompt : Component
{
    /// <summary>
    /// Seconds without a response before the question appears, between two attempts, and between two questions.
    /// </summary>
    const float QuestionDelay = 6, RetryInterval = 5, QuestionInterval = 30;

    float secondsUntilQuestion;

    /// <summary>The action of the button "Retry"; null while the question isn't open.</summary>
    Action? retry;

    ServerMovedQuestion? closedMoveQuestion;

    PopUpUI PopUp => field ??= PopUpUI.GetOrCreate(Scene);

    protected override void OnCreate() => App.Scheduler.Every(this, RetryInterval, RetryIfFailed);

    /// <summary>
    /// Retries a failed sign-in without asking, even while the player practises. If the question is visible, the player
    /// decides.
    /// </summary>
    void RetryIfFailed()
    {
        if (retry == null && LoginManager.Instance is { HasFailed: true } login)
            _ = login.TryAgain();
    }

    protected override void OnUpdate(float time)
    {
        if (LoginManager.Instance is not { } login) return;
        if (login.IsSessionLost) _ = Cloud.RunAndLogErrors(() => login.Restart(App));
        secondsUntilQuestion -= time;
        if (login.SignIn.ServerMovedQuestion is { Answer.IsCompleted: false } moveQuestion)
        {
            if ((moveQuestion != closedMoveQuestion || secondsUntilQuestion <= 0) && !PopUp.IsShown)
                moveQuestion.ShowIn(PopUp, App.Close,
                    () => (closedMoveQuestion, secondsUntilQuestion) = (moveQuestion, QuestionInterval));
            return;
        }
        // Another question has replaced this one before the player has answered.
        if (retry != null && !PopUp.IsAsking(retry))
        {
            retry = null;
            secondsUntilQuestion = QuestionDelay;
        }
        bool isSignInStuck = login.HasFailed
            || !LoginManager.PlayerLoaded.IsCompleted && Cloud.UnansweredSeconds > QuestionDelay;
        // During another attempt, HasFailed is false, too. Only the arrival of the records shows that it has succeeded.
        if (retry != null && !login.HasFailed && LoginManager.PlayerLoaded.IsCompleted)
        {
            PopUp.Node.Visible = false;
            retry = null;
        }
        if (retry != null || !isSignInStuck || secondsUntilQuestion > 0 || PopUp.IsShown) return;
        retry = () =>
        {
            secondsUntilQuestion = QuestionInterval;
            retry = null;
            if (login.HasFailed) _ = Cloud.RunAndLogErrors(() => RetryAndReport(login));
        };
        PopUp.ShowPopUp("提示", login.FailureReason ?? "连接超时，请重新加载", "重试", "退出游戏", retry, App.Close,
            closeAction: () => (secondsUntilQuestion, retry) = (QuestionInterval, null));
    }

    async Task RetryAndReport(LoginManager login)
    {
        bool isSignedIn = await login.TryAgain();
        if (isSignedIn || !login.HasFailed || IsDestroyed) return;
        MessagesUI.ShowToast(App, login.FailureReason ?? ErrorTexts.NoConnection);
    }
}
