namespace Velmora.Client;

/// <summary>The player's record doesn't come: he is asked whether to try again. When it comes after all, the question goes.</summary>
sealed class ServerQuestion : Component
{
    const float Patience = 20;

    float waited;
    PopUpUI? question;

    protected override void OnUpdate(float time)
    {
        if (LoginManager.Instance is not { } login) return;
        waited = LoginManager.Record.IsCompleted ? 0 : waited + time;
        bool isAway = login.IsCutOff || waited > Patience;
        if (question != null && !isAway)
        {
            question.Node.Visible = false;
            question = null;
        }
        if (question != null || !isAway || PopUpUI.Of(Scene) is not { IsShown: false } popUp) return;
        question = popUp;
        popUp.ShowPopUp("提示", "连接超时，请重新加载", "重试", "退出游戏", () =>
        {
            (waited, question) = (0, null);
            if (login.IsCutOff) login.Again();
        }, App.Close);
    }
}
