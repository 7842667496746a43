using System.Security.Cryptography;
using Dapper;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Creates the settings of a match from the choices in its room.</summary>
static class MatchConfigFactory
{
    /// <summary>
    /// Returns the settings. The bots' skill depends on the experience of the player who leads the room. In ranked
    /// matches the player with the highest rank counts. Otherwise teams would let a beginner lead.
    /// </summary>
    /// <param name="config">The settings that all matches share. This method completes and returns them.</param>
    /// <param name="playerCount">The number of players with a seat.</param>
    public static async Task<RuntimeConfig> Create(Transaction transaction, RuntimeConfig config, MatchLineUp room,
        int playerCount, string language)
    {
        var type = room.Properties.Get(RoomProperties.Mode);
        var mode = room.Mode;
        bool isRanked = mode.BotStrength == BotSkill.ByRank;
        string[] players = [.. room.Members.Take(isRanked ? room.Members.Length : 1)
            .Select(static member => member.AccountId)];
        var values = new DynamicParameters();
        string sql = StoredRow.SelectSingleRows([MatchStatistics.Class, PlayerRank.Class], values, players);
        var rows = await transaction.QueryAll<StoredRow>(sql, values);
        var matchData = rows.Where(static row => row.Class == MatchStatistics.Class)
            .OrderBy(row => Array.IndexOf(players, row.Owner))      // the first one counts if several have the maximum
            .Select(static row => row.As<MatchStatistics>().matchData)
            .MaxBy(static data => data.totalField) ?? new();
        int rank = rows.Where(row => isRanked && row.Class == PlayerRank.Class)
            .Select(static row => row.As<PlayerRank>().level).Append(1).Max();
        bool isCustomRoom = type == MatchModeType.CreateRoom;
        config.Seed = RandomNumberGenerator.GetInt32(int.MaxValue);
        config.LobbyTime = RuntimeConfig.ChoosingTime;
        config.MatchModeType = type;
        config.TeamSize = mode.TeamSize;
        config.PlayersCount = mode.Seats;
        config.GameNetMode = GameNetMode.Multiplayer;
        config.IsFillAi = !isCustomRoom || room.Properties.Get(RoomProperties.HasBots);
        config.IsClone = isCustomRoom && room.Properties.Get(RoomProperties.AreClones);
        config.AiPlayerCount = mode.Seats - playerCount;
        config.TotalField = matchData.totalField;
        config.MatchLevel = type == MatchModeType.Matching ? Math.Clamp(matchData.level, 1, MatchLevel.MaxLevel)
            : mode.LevelAt(rank);
        config.LanguagesCode = language.Length <= 10 ? language : "en";
        return config;
    }
}
