using Velmora.Client.Settings;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// The settings during a match. They also open the layout editor and start a surrender vote. In the tutorial, the
/// button for the vote skips the tutorial instead. Spectators, and players without a connection, have a
/// button that leaves the match.
/// </summary>
public sealed class MatchSettings() : SettingView("matchsettings")
{
    [Id] readonly Widget layoutBtn = null!, surrenderBtn = null!, disconnectBtn = null!;
    Widget settingBtn = null!;

    protected override void OnCreate()
    {
        base.OnCreate();
        settingBtn = Node.Find<Widget>("settingBtn");
        settingBtn.Clicked += SetActive;
        layoutBtn.Clicked += () => Node.GetComponent<CustomLayout>()?.Open();
        surrenderBtn.Clicked += Close;                  // first, because a running vote only shows without the settings
        surrenderBtn.Clicked += SkipTutorialOrSurrender;
        disconnectBtn.Clicked += () =>
        {
            if (MatchSimulation.IsWatching) GameManager.StopWatching(App);
            else Node.GetComponent<ConnectionLostPrompt>()?.Show();
        };
        layoutBtn.Visible = !MatchSimulation.IsWatching;
    }

    void SkipTutorialOrSurrender()
    {
        if (MatchComponents.HasLessons)
        {
            Confirm("跳过教学", "要跳过教学吗？想学的时候，去“创建房间”里再来", "跳过",
                static () => LocalInputNew.SendCommand(new NoviceGuidanceCommand()), "继续战斗");
            return;
        }
        if (Node.GetComponent<SurrenderView>() is not { isCd: false } vote) return;
        if (MatchSimulation.Verified is not { } frame) return;
        int team = GameManager.GetLocalEntityTeamID();
        // If a vote is running, its panel has become visible, because the settings are closed.
        if (frame.Global.Vote(team).IsSurrender) return;
        if (frame.Global.Voters(team) == 1) Confirm("发起投降", "是否同意投降", "投降", vote.OnInitiateClick, "继续战斗");
        else Confirm("发起投降", "要请队友投票，一起投降吗？", "发起投票", vote.OnInitiateClick, "继续战斗");
        PopUpUI.GetOrCreate(Scene).HighlightCancel();
    }

    /// <summary>Opens the settings. During the tutorial, they appear in front of the lesson.</summary>
    public override void Open()
    {
        base.Open();
        if (!MatchComponents.HasLessons) return;
        Widgets.MoveToFront();
        layoutBtn.Enabled = !TutorialController.IsTutorialActive;
    }

    protected override void OnUpdate(float time)
    {
        disconnectBtn.Visible = MatchSimulation.IsWatching || Cloud.Connectivity.IsMatchStalled;
        surrenderBtn.Visible = !disconnectBtn.Visible;
    }

    /// <summary>
    /// Opens the settings when the player presses Esc and no open panel uses the key. Without a connection,
    /// <see cref="ConnectionLostPrompt"/> handles this key.
    /// </summary>
    protected override void OnLateUpdate(float time)
    {
        if (!IsOpen && !Cloud.Connectivity.IsMatchStalled) KeyShortcut.Poll(settingBtn);
    }
}
