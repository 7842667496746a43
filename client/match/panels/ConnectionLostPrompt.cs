namespace Velmora.Client.Match;

/// <summary>
/// Asks players whether they want to leave a match that has lost its connection. It asks after a while, or at once when
/// they press Esc or the button that leaves the match. The question disappears when the connection is back.
/// </summary>
public sealed class ConnectionLostPrompt : Component
{
    /// <summary>Seconds without a connection until the player is asked, and until they are asked again.</summary>
    const float FirstWait = 8, NextWait = 30;

    /// <summary>Tells the player what leaving costs.</summary>
    public const string LeaveWarning = "对局断线了。现在返回大厅，对局要是继续，就算你中途离开";

    PopUpUI? question;
    string shownText = "";
    float secondsUntilQuestion = FirstWait;

    /// <summary>The reason for the question. It may only become known while the question is open.</summary>
    static LocalizedText Text => Cloud.Connectivity.BlockedPortAdvice
        ?? (MatchSimulation.IsWatching ? "连不上服务器，正在重试" : LeaveWarning);

    protected override void OnUpdate(float time)
    {
        if (!Cloud.Connectivity.IsMatchStalled)
        {
            secondsUntilQuestion = FirstWait;
            if (question != null) question.Node.Visible = false;
            return;
        }
        if (question is { IsShown: true })
        {
            if (shownText != $"{Text}") Show();
            return;
        }
        secondsUntilQuestion -= time;
        if (secondsUntilQuestion < 0) Show();
    }

    /// <summary>Asks when the player presses Esc and no open panel uses the key.</summary>
    protected override void OnLateUpdate(float time)
    {
        if (Cloud.Connectivity.IsMatchStalled && App.Keys.IsPressed(Key.Escape)) Show();
    }

    public void Show()
    {
        secondsUntilQuestion = NextWait;
        if (question == null)
        {
            question = PopUpUI.AddTo<PopUpUI>(Scene);
            question.Node.Ids = ["wayHome"];
        }
        shownText = $"{Text}";
        question.ShowPopUp("提示", Text, "返回大厅", "继续等待", () => GameManager.Leave(App));
        question.HighlightCancel();
    }
}
