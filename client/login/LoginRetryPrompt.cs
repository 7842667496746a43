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

    float secondsUntilQuestion;
    PopUpUI? question;
    MoveQuestion? closedMoveQuestion;

    protected override void OnCreate() => App.Scheduler.Every(this, RetryInterval, RetryIfFailed);

    /// <summary>Tries without asking, even while the player practises.</summary>
    void RetryIfFailed()
    {
        if (question is not { IsShown: true } && LoginManager.Instance is { HasFailed: true } login)
            _ = login.TryAgain();
    }

    protected override void OnUpdate(float time)
    {
        if (LoginManager.Instance is not { } login) return;
        secondsUntilQuestion -= time;
        if (login.Device.MoveQuestion is { Answer.IsCompleted: false } move)
        {
            if ((move != closedMoveQuestion || secondsUntilQuestion <= 0)
                && PopUpUI.GetOrCreate(Scene) is { IsShown: false } movePopUp)
                move.ShowIn(movePopUp, App.Close,
                    () => (closedMoveQuestion, secondsUntilQuestion) = (move, QuestionInterval));
            return;
        }
        // Another dialog has replaced the question before the player has answered.
        if (question is { IsShown: false }) (question, secondsUntilQuestion) = (null, QuestionDelay);
        bool isSignInStuck = login.HasFailed
            || !LoginManager.PlayerLoaded.IsCompleted && Cloud.UnansweredSeconds > QuestionDelay;
        // HasFailed is also false while another attempt runs, so the records must have arrived, too.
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
        }, App.Close, closed: () => (secondsUntilQuestion, question) = (QuestionInterval, null));
    }

    async Task RetryAndReport(LoginManager login)
    {
        bool isSignedIn = await login.TryAgain();
        if (isSignedIn || !login.HasFailed || IsDestroyed) return;
        MessagesUI.ShowToast(App, login.FailureReason ?? ErrorTexts.NoConnection);
    }
}
