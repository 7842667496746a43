namespace Velmora.Client.Match;

/// <summary>
/// Asks players whether they want to go home while the match has no connection. It asks after a while, and as soon as they look for a way out. The
/// question disappears when the connection is back. The server settles any penalty for leaving when it learns of it.
/// </summary>
public sealed class WayHome : Component
{
    /// <summary>Seconds without a connection until the player is asked, and until they are asked again.</summary>
    const float FirstWait = 8, NextWait = 30;

    /// <summary>
    /// Seconds in which Esc closes the question again. Players who press it twice want to open and close the settings, and haven't read the question.
    /// </summary>
    const float ReadingTime = .5f;

    /// <summary>The warning that players read before they leave a match without a connection.</summary>
    public const string Price = "对局断线了。现在返回大厅，对局要是继续，就算你中途离开";

    PopUpUI? question;
    float left = FirstWait;
    double asked;

    protected override void OnUpdate(float time)
    {
        if (!Cloud.Line.IsMatchAway)
        {
            left = FirstWait;
            if (question != null) question.Node.Visible = false;
        }
        else if (question is not { IsShown: true })
        {
            if ((left -= time) < 0) Ask();
        }
        else if (App.Time < asked + ReadingTime && App.Keys.IsPressed(Key.Escape))
        {
            App.Keys.Answer(Key.Escape);
            question.Node.Visible = false;
        }
    }

    /// <summary>Asks when Esc has closed nothing else.</summary>
    protected override void OnLateUpdate(float time)
    {
        if (Cloud.Line.IsMatchAway && App.Keys.IsPressed(Key.Escape)) Ask();
    }

    public void Ask()
    {
        (left, asked) = (NextWait, App.Time);
        if (question == null) (question = PopUpUI.AddTo<PopUpUI>(Scene)).Node.Ids = ["wayHome"];
        question.ShowPopUp("提示", MatchSimulation.IsWatching ? "连不上服务器，正在重试" : Price,
            "继续等待", "返回大厅", cancelAction: () => GameManager.Leave(App));
    }
}
