namespace Velmora.Client.Match;

/// <summary>
/// While a match has no line nothing in it obeys, and nobody can say for how long. So its player is asked whether he would rather go home: after
/// a while, and as soon as he looks for a way out. What he owes for leaving the server settles when it hears of it. The question goes with its cause.
/// </summary>
public sealed class WayHome : Component
{
    /// <summary>Seconds: without a line, and in which he isn't asked again.</summary>
    const float Patience = 8, Rest = 30;

    /// <summary>Who presses the key earlier hasn't read it yet: by two presses he opens and closes the settings.</summary>
    const float Glance = .5f;

    /// <summary>What a player reads before he leaves a match without a line.</summary>
    public const string Price = "对局断线了。现在返回大厅，对局要是继续，就算你中途离开";

    PopUpUI? question;
    float left = Patience;
    double asked;

    protected override void OnUpdate(float time)
    {
        if (!Cloud.Line.IsMatchAway)
        {
            left = Patience;
            if (question != null) question.Node.Visible = false;
        }
        else if (question is not { IsShown: true })
        {
            if ((left -= time) < 0) Ask();
        }
        else if (App.Time < asked + Glance && App.Keys.IsPressed(Key.Escape))
        {
            App.Keys.Answer(Key.Escape);
            question.Node.Visible = false;
        }
    }

    /// <summary>Esc, when it has closed nothing.</summary>
    protected override void OnLateUpdate(float time)
    {
        if (Cloud.Line.IsMatchAway && App.Keys.IsPressed(Key.Escape)) Ask();
    }

    public void Ask()
    {
        (left, asked) = (Rest, App.Time);
        if (question == null) (question = PopUpUI.AddTo<PopUpUI>(Scene)).Node.Ids = ["wayHome"];
        question.ShowPopUp("提示", MatchSimulation.IsWatching ? "连不上服务器，正在重试" : Price,
            "继续等待", "返回大厅", cancelAction: () => GameManager.Leave(App));
    }
}
