using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// An alternative end screen, with a banner and the heroes of both teams. The pictures of the heroes are optional
/// widgets. The space key opens the screen at any time. Matches don't use it, because this key attacks in a match.
/// </summary>
[PartnerApi]
public sealed class FinalStatisticsManager : Component
{
    static readonly string[] banners = ["TeamAVictory", "TeamBVictory", "TeamADefeat", "TeamBDefeat"];

    [Id] readonly Node BG = null!;                              // the background
    [Id] readonly Node Teams = null!;                           // the heroes of both teams

    /// <summary>The stars beside the heroes of each team. Only one is shown.</summary>
    [Id] readonly Node[] StarsA = null!, StarsB = null!;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        foreach (var part in banners.Select(Node.Find).Concat(StarsA).Concat(StarsB).Append(BG).Append(Teams))
            part.Visible = false;
        MatchSimulation.Session!.Events.Subscribe<EventGameEnded>(this, e => ShowWinner(e.VictoriousTeam));
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    protected override void OnUpdate(float time)
    {
        if (App.Keys.IsPressed(Key.Space)) Show(banners);
    }

    void ShowWinner(int team)
    {
        string side = team == 0 ? "A" : "B";
        string result = team == GameManager.GetLocalEntityTeamID() ? "Victory" : "Defeat";
        Show($"Team{side}{result}");
    }

    void Show(params string[] bannerIds)
    {
        foreach (string banner in bannerIds) Node.Find(banner).Visible = true;
        BG.Visible = Teams.Visible = true;
        if (MatchSimulation.Verified is { } frame) Fill(frame);
    }

    void Fill(Frame frame)
    {
        int[] heroCounts = [0, 0];
        var star = StarsA[0];
        foreach (var hero in frame.With<Score, PlayerData, CharacterData>())
        {
            int team = frame.Get<CharacterData>(hero).TeamID;
            int row = heroCounts[team];
            heroCounts[team]++;
            ref readonly var score = ref frame.Get<Score>(hero);
            string side = team == 0 ? "A" : "B";
            int slot = frame.Get<PlayerData>(hero).Player.Slot;
            Cell("name").Text = frame.GetPlayerData(slot) is { } player
                ? PlayerText.ToSingleLine(player.Nickname ?? "") : "Bot";
            Cell("kills").Text = Numbers.Format(score.HeroKills);
            Cell("assists").Text = Numbers.Format(score.HeroAssists);
            if (Teams.FindOrNull($"hero{side}{row}") is Widget picture)
                PuppetNode.Replace(picture, App.PuppetFiles.Get("puppets/" + HeroLooks.GetDrawing(hero)));
            if (score.HeroKills > 0) star = (team == 0 ? StarsA : StarsB)[row];

            Widget Cell(string name) => Teams.Find<Widget>($"{name}{side}{row}");
        }
        foreach (var other in StarsA.Concat(StarsB)) other.Visible = other == star;
    }
}
