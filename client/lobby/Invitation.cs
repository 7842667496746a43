using System.Globalization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// An invitation to a friend's team room. While it is valid, it is part of the presence that friends see.
/// </summary>
/// <param name="Number">distinguishes repeated invitations</param>
public readonly record struct Invitation(string Room, string Player, int Mode, int Number)
{
    /// <summary>The key in the player's presence. Misspelt, but other clients expect it.</summary>
    public const string Key = "inviteable";

    /// <summary>Maximum characters of all invitations together.</summary>
    public const int MaxLength = 180;

    const char Separator = '|';

    /// <summary>
    /// Returns the text of several invitations to the same room. Only the first contains the room's long name, so that
    /// more invitations fit into <see cref="MaxLength"/>.
    /// </summary>
    public static string Join(IEnumerable<Invitation> invitations) =>
        string.Join(Separator,
            invitations.Select(static (invitation, i) => i == 0 ? invitation : invitation with { Room = "" }));

    /// <summary>
    /// Reads a friend's invitations. Invalid ones are skipped, because any client could have written them.
    /// </summary>
    public static IEnumerable<Invitation> Read(Dictionary<string, string>? presence)
    {
        string room = "";
        foreach (string text in (presence?.GetValueOrDefault(Key) ?? "").Split(Separator))
        {
            if (text.Split('/') is not [var roomName, var player, var modeText, .. var rest]) continue;
            if (roomName != "") room = roomName;
            if (room != "" && int.TryParse(modeText, out int mode) && Enum.IsDefined((MatchModeType)mode))
                yield return new(room, player, mode,
                    rest is [var numberText, ..] && int.TryParse(numberText, out int invitationNumber)
                        ? invitationNumber : 0);
        }
    }

    public override string ToString() =>
        string.Create(CultureInfo.InvariantCulture, $"{Room}/{Player}/{Mode}/{Number}");
}
