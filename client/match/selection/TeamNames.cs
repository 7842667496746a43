using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Shows the names of both teams in the last seconds of hero selection.</summary>
public sealed partial class CharacterSelectionManager
{
    [Id] readonly Node FinalScorePanel = null!;             // contains the names
    [Id] readonly Widget Team0Text = null!, Team1Text = null!;

    /// <summary>Lists the players, but not bots. Ladder matches show the seats of both teams instead.</summary>
    void ShowNames(Frame frame)
    {
        string[] names = ["", ""];
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerData(slot) is not { TeamID: 0 or 1 } player) continue;
            string name = FinishRow.FormatName(player.Nickname ?? "", slot == Slot, player.TeamID == LocalTeam);
            names[player.TeamID] += name + "\n";
        }
        (Team0Text.Text, Team1Text.Text) = (names[0], names[1]);
        FinalScorePanel.Visible = !isBanPickMatch && !names.Contains("");
    }
}
