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

    public static string Join(IEnumerable<string> all) => string.Join(Between, all);

    /// <summary>Others have written it: what makes no sense is left out.</summary>
    public static IEnumerable<Invitation> Read(Dictionary<string, string>? presence)
    {
        foreach (string text in (presence?.GetValueOrDefault(Key) ?? "").Split(Between))
            if (text.Split('/') is [{ Length: > 0 } room, var player, var number, .. var rest]
                && int.TryParse(number, out int mode) && Enum.IsDefined((MatchModeType)mode))
                yield return new(room, player, mode, rest is [var call, ..] && int.TryParse(call, out int which) ? which : 0);
    }

    public override string ToString() => string.Create(CultureInfo.InvariantCulture, $"{Room}/{Player}/{Mode}/{Number}");
}
