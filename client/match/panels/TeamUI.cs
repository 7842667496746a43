using System.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The quality of the connection.</summary>
public enum WifiState { Green, Yellow, Red }

/// <summary>
/// The band at the top, with the kills of both teams, the clock, the player's results, the frame rate
/// and the ping. A tap on the clock shows the results of all players.
/// </summary>
public sealed unsafe class TeamUI : Component
{
    const int MaxPing = 460, MinYellowPing = 100, MinRedPing = 300, RefreshTicks = 60;

    static readonly (string Icon, Color Colour)[] wifiIcons =
        [("WifiImageGreen", new(0, 255, 0)), ("WifiImageYellow", new(255, 235, 4)), ("WifiImageRed", new(255, 0, 0))];

    readonly StringBuilder ownLine = new(64, 1024), otherLines = new(64, 1024);

    /// <summary>Kills of the viewer's team (A) and of the opposing team (B), and the viewer's own results.</summary>
    NumberLabel ScoreUITeamA = null!, ScoreUITeamB = null!, PlayerKillScore = null!, PlayerDeathScore = null!,
        PlayerAssistScore = null!;
    NumberLabel PingText = null!;
    Widget TimeUI = null!, FpsText = null!, WifiIcon = null!;
    Node FinalScorePanel = null!;                       // opened by a tap on the clock
    Widget FinalScoreTeam0 = null!;                     // in that panel: results of the local player
    Widget FinalScoreTeam1 = null!;                     // in that panel: results of all other players
    float framesDrawnInTheInterval;                     // rendered frames since the frame rate was last updated
    float framesAccumulated;                            // sum of their frame rates
    int shownSecond = -1, lastInterval = -1, currentFPS = -1;
    WifiState? wifiState;
    bool isOffline;

    protected override void OnCreate()
    {
        NumberLabel FindNumber(string id, string unit = "") => new(Node.Find<Widget>(id), unit);
        ScoreUITeamA = FindNumber("ScoreUITeamA");
        ScoreUITeamB = FindNumber("ScoreUITeamB");
        PlayerKillScore = FindNumber("PlayerKillScore");
        PlayerDeathScore = FindNumber("PlayerDeathScore");
        PlayerAssistScore = FindNumber("PlayerAssistScore");
        PingText = FindNumber("PingText", "ms");
        TimeUI = Node.Find<Widget>("TimeUI");
        FpsText = Node.Find<Widget>("FpsText");
        WifiIcon = Node.Find<Widget>("WifiIcon");
        FinalScorePanel = Node.Find("FinalScorePanel");
        Node.Find<Widget>("clockBtn").Clicked += () => FinalScorePanel.Visible = !FinalScorePanel.Visible;
        FinalScoreTeam0 = Node.Find<Widget>("FinalScoreTeam0");
        FinalScoreTeam1 = Node.Find<Widget>("FinalScoreTeam1");
    }

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        UpdateSysUI(frame, time);
        UpdateRuntimeScores(frame);
        if (FinalScorePanel.Visible) UpdateFinalScores(frame);
    }

    /// <summary>Updates the kills of both teams, and the viewer's own results.</summary>
    void UpdateRuntimeScores(Frame frame)
    {
        int team = GameManager.GetLocalEntityTeamID();
        foreach (var hero in frame.With<Score, PlayerData, CharacterData>())
        {
            if (!GameManager.IsLocalPlayer(hero, true)) continue;
            ref readonly var score = ref frame.Get<Score>(hero);
            PlayerKillScore.Show(score.HeroKills);
            PlayerDeathScore.Show(score.Deaths);
            PlayerAssistScore.Show(score.HeroAssists);
            break;
        }
        ref var scores = ref frame.Global.TeamScores;
        ScoreUITeamA.Show(scores[team == 0 ? 0 : 1].HeroKills);
        ScoreUITeamB.Show(scores[team == 0 ? 1 : 0].HeroKills);
    }

    /// <summary>Updates the clock, the frame rate and the ping.</summary>
    void UpdateSysUI(Frame frame, float time)
    {
        int second = (int)frame.Global.GameTime;
        if (second != shownSecond)
        {
            shownSecond = second;
            TimeUI.Text = $"{second / 60 % 60:00}:{second % 60:00}";
        }
        framesDrawnInTheInterval++;
        framesAccumulated += 1 / time;
        // Updates once per interval of 60 ticks, and when the connection is lost or restored.
        if (frame.Tick / RefreshTicks == lastInterval && isOffline == Cloud.Connectivity.IsOffline) return;
        isOffline = Cloud.Connectivity.IsOffline;
        lastInterval = frame.Tick / RefreshTicks;
        int fps = (int)Math.Clamp(MathF.Round(framesAccumulated / framesDrawnInTheInterval), 0, 60);
        framesAccumulated = framesDrawnInTheInterval = 0;
        if (fps != currentFPS) FpsText.Text = "FPS " + Numbers.Format(fps);
        currentFPS = fps;
        ShowPing(Math.Min(MatchSimulation.Session!.Ping, MaxPing));
    }

    void ShowPing(int ping)
    {
        if (isOffline) PingText.Clear();
        else PingText.Show(ping);
        var state = ping switch
        {
            _ when isOffline => WifiState.Red,
            < MinYellowPing => WifiState.Green,
            < MinRedPing => WifiState.Yellow,
            _ => WifiState.Red,
        };
        if (state == wifiState) return;
        wifiState = state;
        var signal = wifiIcons[(int)state];
        WifiIcon.Look = signal.Icon;
        PingText.Label.Style = PingText.Label.Style with { Colour = signal.Colour };
    }

    /// <summary>Updates the results of all players.</summary>
    void UpdateFinalScores(Frame frame)
    {
        ownLine.Clear();
        otherLines.Clear();
        foreach (var hero in frame.With<Score, PlayerData, CharacterData>())
        {
            if (frame.Get<PlayerData>(hero).Player.IsNone) continue;
            var text = GameManager.IsLocalPlayer(hero, true) ? ownLine : otherLines;
            AppendNickLevel(GameManager.NameOf(frame, hero), frame.Get<CharacterData>(hero), text);
            GetScore(frame.Get<Score>(hero), text);
        }
        if (ownLine.Length + otherLines.Length == 0) return;
        // Trimmed, because an empty line at the end would take up space.
        (FinalScoreTeam0.Text, FinalScoreTeam1.Text) = (ownLine.ToString().TrimEnd(), otherLines.ToString().TrimEnd());
    }

    static void AppendNickLevel(string name, in CharacterData unit, StringBuilder text) =>
        text.Append(name).Append(" (").Append(unit.Level + 1).Append(')');

    /// <summary>Adds a player's results to the text.</summary>
    static void GetScore(in Score score, StringBuilder text)
    {
        text.Append(" - ").Append(score.HeroKills).Append('/').Append(score.Deaths).Append('/')
            .Append(score.HeroAssists);
        text.Append(" - farm: ").Append(score.MinionKills).Append(" - NPCs: ").Append(score.NPCKills).Append(" - D: ");
        score.TotalDamage.FormatFP(text);
        text.Append(" H: ");
        score.TotalHeal.FormatFP(text);
        text.Append('\n');
    }
}
