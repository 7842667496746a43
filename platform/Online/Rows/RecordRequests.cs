using System.Text.Json;

namespace Velmora.Online;

/// <summary>Requests a row by its ID. The response is null if the player can't see such a row.</summary>
public sealed record GetRow([MaxSize(MaxSize.Id)] string Class, [MaxSize(MaxSize.Id)] string Id) : IRequest<RowData?>;

/// <summary>
/// Requests these players' rows of a class with one row per player. Players without a row, or who hide it, are missing
/// in the response.
/// </summary>
/// <param name="Players">Account IDs, or <see cref="SharedByAll"/>.</param>
public sealed record GetPlayersRows([MaxSize(MaxSize.Id)] string Class,
    [MaxSize(GetPlayersRows.MaxPlayers, Each = MaxSize.Id)] params string[] Players) : IRequest<RowData[]>
{
    /// <summary>Maximum players per request. It is low because rows with the stories of a cat are long.</summary>
    public const int MaxPlayers = 20;

    /// <summary>Stands for the rows that are the same for all players, such as prices.</summary>
    public const string SharedByAll = "";
}

/// <summary>Requests a page of the player's mails, newest first, without deleted ones.</summary>
/// <param name="Before">The last mail of the previous page; null for the first page.</param>
public sealed record ListMail(bool IsNew, [MaxSize(MaxSize.Id)] string? Before = null) : IRequest<RowData[]>;

/// <summary>
/// Requests a page of a player's match history, newest first, including matches without a result. The page is empty if
/// the player hides their history.
/// </summary>
/// <param name="Before">The last match of the previous page; null for the first page.</param>
public sealed record ListMatches([MaxSize(MaxSize.Id)] string Player, [MaxSize(MaxSize.Id)] string? Before = null)
    : IRequest<RowData[]>;

/// <summary>Requests the number of matches that a player has finished, which nobody can hide.</summary>
public sealed record CountMatches([MaxSize(MaxSize.Id)] string Player) : IRequest<int>;

/// <summary>Requests the players with the highest ranks, best first.</summary>
public sealed record ListTopRanks([MaxSize(ListLeaderboard.MaxEntries)] int Limit) : IRequest<RowData[]>;

/// <summary>The length of the pages in which the server sends long lists. A shorter page is the last one.</summary>
public static class RowPage
{
    public const int Length = 50;
}

/// <summary>
/// Saves some of the player's settings and leaves the others unchanged. The response is the row with all settings.
/// </summary>
/// <param name="Set">New values by name. <c>map/entry</c> writes one entry of a map and keeps the others.</param>
public sealed record SaveSettings([MaxSize(MaxSize.Id)] string Class,
    [MaxSize(500, Each = 64 << 10)] Dictionary<string, JsonElement> Set) : IChange<RowData>;

/// <summary>
/// Marks mails of the player as opened or deleted. The response says how many of these mails exist.
/// </summary>
/// <param name="Type">The new state of the mails: 1 = opened, -2 = deleted.</param>
public sealed record SetMailType([MaxSize(100)] int Type,
    [MaxSize(SetMailType.MaxMails, Each = MaxSize.Id)] params string[] Mails) : IChange<int>
{
    public const int MaxMails = 30;
}

/// <summary>
/// A player's changed rows. The server sends them to all devices of that player, whatever has caused the change. If a
/// request has caused it, the rows arrive before the response.
/// </summary>
public sealed record RowsNotice(string Player, RowData[] Rows) : INotification;
