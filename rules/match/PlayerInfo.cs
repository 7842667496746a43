using System.Text.Json;

namespace Velmora.Rules;

/// <summary>A player's result, as stored in the record of a match.</summary>
public sealed class PlayerInfo
{
    public string userName = "";
    public long heroGuid;
    public string kda = "", equipmentId = "";
    public float score;
    public bool isMvp;
    public string userId = "";
    public int damage, sufferDamage, coin;
    public float damagePercentVal, sufferDamagePercentVal, coinPercentVal;
    public int level;

    // The default encoder escapes plus signs in texts, so they can't be mistaken for the separator between two players.
    static readonly JsonSerializerOptions json = new() { IncludeFields = true };

    /// <summary>Joins the players of a team to one text, with a plus before each.</summary>
    public static string Join(IEnumerable<PlayerInfo> team) =>
        string.Concat(team.Select(player => "+" + JsonSerializer.Serialize(player, json)));

    /// <summary>
    /// Reads the players of a team. Entries that can't be read are left out, because they may come from another
    /// player's client.
    /// </summary>
    public static List<PlayerInfo> Split(string team) =>
        [.. team.Split('+', StringSplitOptions.RemoveEmptyEntries).Select(Read).OfType<PlayerInfo>()];

    static PlayerInfo? Read(string player)
    {
        try
        {
            var info = JsonSerializer.Deserialize<PlayerInfo>(player, json);
            return info is { userName: not null, kda: not null, equipmentId: not null, userId: not null } ? info : null;
        }
        catch (JsonException) { return null; }
    }
}
