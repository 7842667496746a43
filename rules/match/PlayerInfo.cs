using System.Text.Json;

namespace Velmora.Rules;

/// <summary>One player's result, as a match's row keeps it.</summary>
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

    // The common way of writing JSON carries a plus as a number, so it never looks like the mark between two players.
    static readonly JsonSerializerOptions json = new() { IncludeFields = true };

    /// <summary>A team as one text: a plus before each player.</summary>
    public static string Join(IEnumerable<PlayerInfo> team) => string.Concat(team.Select(player => "+" + JsonSerializer.Serialize(player, json)));

    /// <summary>Another player's program wrote it: what can't be read is left out.</summary>
    public static List<PlayerInfo> Split(string team) => [.. team.Split('+', StringSplitOptions.RemoveEmptyEntries).Select(Read).OfType<PlayerInfo>()];

    static PlayerInfo? Read(string player)
    {
        try
        {
            return JsonSerializer.Deserialize<PlayerInfo>(player, json) is { userName: not null, kda: not null, equipmentId: not null, userId: not null } read
                ? read : null;
        }
        catch (JsonException) { return null; }
    }
}
