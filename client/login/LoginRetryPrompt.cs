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
    PopUpUI? question;
    ServerMovedQuestion? closedMoveQuestion;

    protected override void OnCreate() => App.Scheduler.Every(this, RetryInterval, RetryIfFailed);

    /// <summary>
    /// Retries a failed sign-in without asking, even while the player practises. If the question is visible, the player
    /// decides.
    /// </summary>
    void RetryIfFailed()
    {
        if (question is not { IsShown: true } && LoginManager.Instance is { HasFailed: true } login)
            _ = login.TryAgain();
    }

    protected override void OnUpdate(float time)
    {
        if (LoginManager.Instance is not { } login) return;
        if (login.IsSessionLost) _ = Cloud.RunAndLogErrors(() => login.Restart(App));
        secondsUntilQuestion -= time;
        if (login.SignIn.ServerMovedQuestion is { Answer.IsCompleted: false } moveQuestion)
        {
            if ((moveQuestion != closedMoveQuestion || secondsUntilQuestion <= 0)
                && PopUpUI.GetOrCreate(Scene) is { IsShown: false } movePopUp)
                moveQuestion.ShowIn(movePopUp, App.Close,
                    () => (closedMoveQuestion, secondsUntilQuestion) = (moveQuestion, QuestionInterval));
            return;
        }
        // Another dialog has replaced the question before the player has answered.
        if (question is { IsShown: false }) (question, secondsUntilQuestion) = (null, QuestionDelay);
        bool isSignInStuck = login.HasFailed
            || !LoginManager.PlayerLoaded.IsCompleted && Cloud.UnansweredSeconds > QuestionDelay;
        // During another attempt, HasFailed is false, too. Only the arrival of the records shows that it has succeeded.
        if (question != null && !login.HasFailed && LoginManager.PlayerLoaded.IsCompleted)
        {
            question.Node.Visible = false;
            question = null;
        }
        if (question != null || !isSignInStuck || secondsUntilQuestion > 0) return;
        if (PopUpUI.GetOrCreate(Scene) is not { IsShown: false } popUp) return;
        question = popUp;
        popUp.ShowPopUp("提示", login.FailureReason ?? "连接超时，请重新加载", "重试", "退出游戏", () =>
        {
            (secondsUntilQuestion, question) = (QuestionInterval, null);
            if (login.HasFailed) _ = Cloud.RunAndLogErrors(() => RetryAndReport(login));
        }, App.Close, closeAction: () => (secondsUntilQuestion, question) = (QuestionInterval, null));
    }

    async Task RetryAndReport(LoginManager login)
    {
        bool isSignedIn = await login.TryAgain();
        if (isSignedIn || !login.HasFailed || IsDestroyed) return;
        MessagesUI.ShowToast(App, login.FailureReason ?? ErrorTexts.NoConnection);
    }
}
