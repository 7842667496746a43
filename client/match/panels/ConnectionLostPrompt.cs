namespace Velmora.Client.Match;

/// <summary>
/// Asks players whether they want to go home while the match has no connection. It asks after a while, and as soon as
/// they look for a way out. The question disappears when the connection is back. The server settles any penalty for
/// leaving when it learns of it.
/// </summary>
public sealed class ConnectionLostPrompt : Component
{
    /// <summary>Seconds without a connection until the player is asked, and until they are asked again.</summary>
    const float FirstWait = 8, NextWait = 30;

    /// <summary>Tells the player what leaving costs.</summary>
    public const string Price = "对局断线了。现在返回大厅，对局要是继续，就算你中途离开";

    PopUpUI? question;
    float left = FirstWait;

    protected override void OnUpdate(float time)
    {
        if (!Cloud.Connectivity.IsMatchStalled)
        {
            left = FirstWait;
            if (question != null) question.Node.Visible = false;
        }
        else if (question is not { IsShown: true } && (left -= time) < 0) Show();
    }

    /// <summary>Asks when Esc has closed nothing else.</summary>
    protected override void OnLateUpdate(float time)
    {
        if (Cloud.Connectivity.IsMatchStalled && App.Keys.IsPressed(Key.Escape)) Show();
    }

    public void Show()
    {
        left = NextWait;
        if (question == null) (question = PopUpUI.AddTo<PopUpUI>(Scene)).Node.Ids = ["wayHome"];
        question.ShowPopUp("提示", MatchSimulation.IsWatching ? "连不上服务器，正在重试" : Price,
            "返回大厅", "继续等待", () => GameManager.Leave(App));
        question.HighlightCancel();
    }
}
