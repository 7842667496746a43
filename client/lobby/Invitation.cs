using System.Globalization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>A friend calls somebody into his team room: so it stands among what his friends read of him, for as long as it holds.</summary>
/// <param name="Number">tells one call from the next</param>
public readonly record struct Invitation(string Room, string Player, int Mode, int Number)
{
    /// <summary>Of what he tells.</summary>
    public const string Key = "inviteable";
    public const int Longest = 180;

    const char Between = '|';

    /// <summary>All into one room, whose long name the first alone says: so more of them have room.</summary>
    public static string Join(IEnumerable<Invitation> all) => string.Join(Between, all.Select(static (one, i) => i == 0 ? one : one with { Room = "" }));

    /// <summary>Others have written it: what makes no sense is left out.</summary>
    public static IEnumerable<Invitation> Read(Dictionary<string, string>? presence)
    {
        string room = "";
        foreach (string text in (presence?.GetValueOrDefault(Key) ?? "").Split(Between))
        {
            if (text.Split('/') is not [var named, var player, var number, .. var rest]) continue;
            if (named != "") room = named;
            if (room != "" && int.TryParse(number, out int mode) && Enum.IsDefined((MatchModeType)mode))
                yield return new(room, player, mode, rest is [var call, ..] && int.TryParse(call, out int which) ? which : 0);
        }
    }

    public override string ToString() => string.Create(CultureInfo.InvariantCulture, $"{Room}/{Player}/{Mode}/{Number}");
}
