using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>While the last touches are made everybody reads whom he will meet.</summary>
public sealed partial class CharacterSelectionManager
{
    [Id] readonly Node FinalScorePanel = null!;
    [Id] readonly Widget Team0Text = null!, Team1Text = null!;

    /// <summary>Only people: bots are met in the garden. On the ladder the seats of both sides stand there.</summary>
    void ShowNames(Frame frame)
    {
        string[] names = ["", ""];
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot) is { TeamID: 0 or 1 } player)
                names[player.TeamID] += FinishRow.NameOf(player.Nickname ?? "", slot == Slot, player.TeamID == LocalTeam) + "\n";
        (Team0Text.Text, Team1Text.Text) = (names[0], names[1]);
        FinalScorePanel.Visible = !isBanPickMatch && !names.Contains("");
    }
}
