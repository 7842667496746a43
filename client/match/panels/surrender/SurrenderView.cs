using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The vote to surrender. It asks the player, and shows the team's votes and the remaining time.
/// </summary>
public sealed class SurrenderView : Component
{
    readonly SurrenderVoteType[] votes = new SurrenderVoteType[SurrenderVotes.MaxVoters];
    Node panel = null!;
    Node initiate = null!;                                  // the question, until the player has voted
    Node result = null!;                                    // the votes of the team
    ScrollList[] marks = [];
    Widget initiateCountDown = null!, resultCountDown = null!;

    /// <summary>Caption of the button that starts a vote.</summary>
    Widget surrenderLabel = null!;
    int secondsToWait = int.MinValue;
    (Fp Since, Fp, Fp, Fp) shownVote;                       // start of the vote that is shown, and its results

    /// <summary>Whether the team has to wait before the next vote.</summary>
    public bool isCd;

    protected override void OnCreate()
    {
        panel = Node.Find("alive").AddBehind(App.Screens.Build("surrender"));         // behind all panels that are open
        panel.Visible = false;
        initiate = panel.Find("initiate");
        result = panel.Find("result");
        initiateCountDown = panel.Find<Widget>("initiateCountDown");
        resultCountDown = panel.Find<Widget>("resultCountDown");
        marks = [panel.Find<ScrollList>("initiateVote"), panel.Find<ScrollList>("resultVote")];
        foreach (var row in marks)
            row.Bind = (mark, i) => new SurrenderItem(mark.Find<Widget>("image")).ShowVote(votes[i]);
        panel.Find<Widget>("agree").Clicked += OnAgreeClick;
        panel.Find<Widget>("refuse").Clicked += OnRefuseClick;
        surrenderLabel = Scene.Root.Find<Widget>("surrenderLabel");
        App.Prerenderer.PreparePanel(panel);
    }

    /// <summary>Shows the seconds until the team can start another vote.</summary>
    public void ShowWaitingTime(Fp secondsLeft)
    {
        isCd = secondsLeft > 0;
        int seconds = isCd ? (int)secondsLeft : -1;
        if (seconds == secondsToWait) return;
        secondsToWait = seconds;
        string caption = MenuManager.Localization(MatchComponents.HasLessons ? "跳过教学" : "发起投降");
        string space = App.Texts.IsLatin ? " " : "";
        surrenderLabel.Text = isCd ? $"{caption}{space}({seconds})" : caption;
    }

    public void OnInitiateClick()
    {
        if (isCd) return;
        DispatchVote(EventTypeName.SURRENDER_INITIATE, true);
    }

    public void OnAgreeClick() => Vote(true);
    public void OnRefuseClick() => Vote(false);

    void Vote(bool agrees)
    {
        (initiate.Visible, result.Visible) = (false, true);
        DispatchVote(EventTypeName.SURRENDER_VOTE, agrees);
    }

    void DispatchVote(string name, bool value) =>
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(name, new BoolData(value)), this);

    /// <summary>Shows the current vote.</summary>
    /// <param name="player">index of the local hero in its team</param>
    public void Show(Frame frame, int team, int player)
    {
        ref readonly var vote = ref frame.Global.Vote(team);
        var currentVote = (vote.SurrenderTime, vote.Results[0], vote.Results[1], vote.Results[2]);
        bool isNewVote = !panel.Visible || currentVote.SurrenderTime != shownVote.Since;
        if (isNewVote || currentVote != shownVote) ShowAnswers(frame, team, player);
        // The settings would cover the question.
        if (isNewVote && initiate.Visible) Node.GetComponent<MatchSettings>()?.Close();
        shownVote = currentVote;
        UpdateCountDown(frame, team);
    }

    void ShowAnswers(Frame frame, int team, int player)
    {
        ref var vote = ref frame.Global.Vote(team);
        panel.Visible = true;
        initiate.Visible = vote.Players[player] == SurrenderVotes.NotVoted;
        result.Visible = !initiate.Visible;
        int members = Math.Min(frame.Global.Voters(team), SurrenderVotes.MaxVoters);
        int voteCount = 0;                              // the marks show how many have agreed, but not which player
        Array.Clear(votes);
        for (int i = 0; i < members; i++)
        {
            var answer = (SurrenderVoteType)(int)vote.Results[i];
            if (answer is not (SurrenderVoteType.Agree or SurrenderVoteType.Refuse)) continue;
            votes[voteCount] = answer;
            voteCount++;
        }
        foreach (var row in marks)
        {
            row.Count = members;
            row.Refresh();
        }
    }

    void UpdateCountDown(Frame frame, int team)
    {
        var elapsedTime = frame.Global.GameTime - frame.Global.Vote(team).SurrenderTime;
        float shareLeft = Math.Clamp(1 - elapsedTime.ToFloat() / SurrenderVotes.Duration, 0, 1);
        initiateCountDown.Fill = shareLeft;
        resultCountDown.Fill = shareLeft;
    }

    public void Hide() => panel.Visible = false;
}
