using System.Text.Json;

namespace Velmora.Rules;

/// <summary>A player's result, as the match history stores it.</summary>
public sealed class PlayerInfo
{
    public string userName = "";

    /// <summary>ID of the hero.</summary>
    public long heroGuid;

    /// <summary>The numbers of kills, deaths and assists, separated by "/".</summary>
    public string kda = "";

    /// <summary>The IDs of the equipment, each followed by "/".</summary>
    public string equipmentId = "";

    /// <summary>The rating of the hero's performance.</summary>
    public float score;
    public bool isMvp;
    public string userId = "";

    /// <summary>Damage to opponents, damage received, and gold earned.</summary>
    public int damage, sufferDamage, coin;

    /// <summary>The hero's share of the team's damage, of its received damage, and of its gold, from 0 to 1.</summary>
    public float damagePercentVal, sufferDamagePercentVal, coinPercentVal;
    public int level;

    // The default encoder escapes plus signs in texts, so they can't be mistaken for the separator between two players.
    static readonly JsonSerializerOptions jsonOptions = new() { IncludeFields = true };

    /// <summary>Joins the players of a team to one text, with a plus before each.</summary>
    public static string Join(IEnumerable<PlayerInfo> team) =>
        string.Concat(team.Select(player => "+" + JsonSerializer.Serialize(player, jsonOptions)));

    /// <summary>
    /// Reads the players of a team. Entries that can't be read are left out, because they may come from another
    /// player's client.
    /// </summary>
    public static List<PlayerInfo> Split(string team) =>
        [.. team.Split('+', StringSplitOptions.RemoveEmptyEntries).Select(ReadPlayer).OfType<PlayerInfo>()];

    static PlayerInfo? ReadPlayer(string player)
    {
        try
        {
            var info = JsonSerializer.Deserialize<PlayerInfo>(player, jsonOptions);
            return info is { userName: not null, kda: not null, equipmentId: not null, userId: not null } ? info : null;
        }
        catch (JsonException) { return null; }
    }
}
