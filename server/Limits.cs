using System.Runtime.InteropServices;
using System.Text.Json;

namespace Velmora.Server;

/// <summary>How often something is allowed.</summary>
/// <param name="Burst">How many requests a caller can send at once after a quiet time.</param>
/// <param name="MaxWait">Seconds. Callers who would have to wait longer are rejected.</param>
readonly record struct Rate(double PerSecond, int Burst, double MaxWait = 5)
{
    public const double Minute = 60, Hour = 60 * Minute;
}

/// <summary>
/// Limits on what players may request and store, so that nobody can block the server for other players. Normal clients
/// stay far below them. The table in README.md is generated from here. Two other limits aren't defined here:
/// <see cref="RowPolicy"/> limits the rows of each class, and <see cref="NetworkMatch"/> what a player may add to a
/// match.
/// </summary>
static class Limits
{
    // ---- how often. A whole school may share an IP address.

    public static readonly RateQuota Requests = new(
        "requests; every 8 KB counts as one, including responses and notifications",
        new(30, 300), new(1000, 10_000));

    /// <summary>
    /// Each connection has its own part of this limit. That is enough to sign in, whatever others send from the same IP
    /// address.
    /// </summary>
    public static readonly RateQuota AnonymousRequests =
        new("requests before sign-in, per connection and not per account", new(10, 50), new(100, 3000));

    /// <summary>
    /// Callers over these quotas go after the others, see <see cref="FairSemaphore"/>. The quota for changes is lower,
    /// because changes delay each other: a SQLite file stores one after the other.
    /// </summary>
    public static readonly RateQuota ReadMilliseconds = new("milliseconds of database queries", new(100, 3000),
        new(1000, 20_000)),
        WriteMilliseconds = new("milliseconds of database changes", new(20, 100), new(100, 300));

    /// <summary>In an evening, the players at an IP address can store at most 2 GB.</summary>
    public static readonly RateQuota KilobytesStored = new("KB stored", new(16, 4 << 10), new(100, 100 << 10));

    /// <summary>
    /// Counts all data from clients, even if it isn't part of a request.
    /// </summary>
    public static readonly RateQuota KilobytesReceived = new("KB sent to the server", new(300, 4 << 10),
        new(2000, 16 << 10));

    /// <summary>
    /// After an update or a pause of the server, all clients reconnect at once. The server can't tell them from an
    /// attacker who opens one connection after the other, so the limit must allow both.
    /// <see cref="AnonymousConnections"/> gives each connection time to sign in before newer ones push it out.
    /// </summary>
    public static readonly RateQuota NewConnections = new("connections opened", null, new(300, 2000, MaxWait: 0));

    /// <summary>
    /// When the quota is used up, new accounts wait for their turn, see <see cref="NewAccountQueue"/>. A school class
    /// of forty then waits for two minutes.
    /// </summary>
    public static readonly RateQuota NewAccounts = new("new accounts", null, new(20 / Rate.Minute, 300, MaxWait: 0));
    public static readonly RateQuota SignIns = new("sign-ins, per connection and not per account", new(5, 50),
        new(10, 2000));

    /// <summary>
    /// Limited because an empty room is kept for up to ten minutes. Players need many rooms, because each quick match
    /// begins in a new one.
    /// </summary>
    public static readonly RateQuota NewRooms = new("rooms opened", new(6 / Rate.Minute, 20), new(2, 400),
        GuaranteedShare: .5);

    /// <summary>
    /// Limited because a match is expensive, even if nobody plays it. The burst lets players try one hero after the
    /// other.
    /// </summary>
    public static readonly RateQuota NewMatches = new("matches started", new(2 / Rate.Minute, 10), new(1, 200),
        GuaranteedShare: .5);

    /// <summary>
    /// Limited because a room key has only six digits. Players who know the key get in at the first attempt, whatever
    /// others at their IP address have tried.
    /// </summary>
    public static readonly RateQuota RoomKeyAttempts = new("attempts to enter private rooms", new(6 / Rate.Minute, 50),
        new(6 / Rate.Minute, 50),
        GuaranteedShare: .002);                         // one attempt, then one every 83 minutes

    /// <summary>Limited because operators choose the codes, and some choose a word that can be guessed.</summary>
    public static readonly RateQuota WrongGiftCodes = new("wrong gift codes", new(6 / Rate.Minute, 10),
        new(6 / Rate.Minute, 50));

    /// <summary>
    /// So low that neither an account nor an IP address can use up most of <see cref="MessagesPerRoom"/>.
    /// </summary>
    public static readonly RateQuota PublicMessages = new("messages in public rooms", new(30 / Rate.Minute, 30),
        new(3, 100));

    /// <summary>
    /// Limited because somebody could write to all players, and fill the disk with messages that nobody reads.
    /// </summary>
    public static readonly RateQuota NewConversations = new("new conversations with players", new(6 / Rate.Minute, 50),
        new(1, 500));

    /// <summary>Requests with a lower limit of their own, per account.</summary>
    public static readonly Dictionary<string, RateQuota> PerRequest = new RateQuota[]
    {
        new(nameof(SendMessage), new(2, 50)),
        new(nameof(WriteTo), new(2, 50)),
        new(nameof(AskFriendship), new(12 / Rate.Minute, 50)),
        new(nameof(SetPresence), new(1, 30)),
        new(nameof(EnterMatch), new(2, 30)),
        new(nameof(PlaceOrder), new(6 / Rate.Minute, 50)),
        new(nameof(RedeemGiftCode), new(6 / Rate.Minute, 10)),
        new(nameof(JoinRoom), new(5, 30)),
        new(nameof(UpdateRoom), new(10, 100)),
    }.ToDictionary(static quota => quota.Name);

    // ---- how much at a time

    /// <summary>
    /// A server with too many connections fails. At the limit, the server looks for the busiest IP address, and for the
    /// account with the most connections there. It closes the oldest connection of that account.
    /// </summary>
    public static readonly CapacityQuota Connections = new("open connections", 10, 0, 10_000);

    /// <summary>
    /// Lower than <see cref="MaxSilentConnections"/>, because above that limit the server accepts no connection at all.
    /// </summary>
    public static readonly CapacityQuota AnonymousConnections = new("open connections before sign-in", 0, 1000, 4000);

    /// <summary>A device whose session was displaced by newer ones signs in again automatically.</summary>
    public static readonly CapacityQuota Sessions = new("signed-in devices", 20);

    /// <summary>
    /// The server closes connections of clients that don't complete their requests, or don't read the responses.
    /// </summary>
    public static readonly CapacityQuota PendingRequestBytes = new("size of unanswered requests", 2 << 20, 8 << 20,
        64 << 20),
        PendingDeliveryBytes = new("size of undelivered responses and notifications", 4 << 20, 32 << 20, 256 << 20);
    public static readonly TimeSpan DeliveryTimeout = TimeSpan.FromSeconds(30);

    /// <summary>
    /// A match that its players have left counts until bots have played it to the end. That takes some seconds, or two
    /// minutes if a player has never connected.
    /// </summary>
    public static readonly CapacityQuota RunningMatches = new("running matches that players have started", 10, 200);

    public static readonly CapacityQuota Seats = new("rooms with a seat for the player", 5);

    /// <summary>Clients send at most two.</summary>
    public static readonly CapacityQuota Messages = new("messages to a match per tick", 4);

    // ---- what all players share

    /// <summary>Maximum connections that haven't sent anything yet.</summary>
    public const int MaxSilentConnections = 5000;

    /// <summary>Bytes that a connection buffers before they are read. The default is a megabyte.</summary>
    public const int ReadBufferBytes = 16 << 10;

    /// <summary>
    /// Bytes of a request and its response that count as one request. If they are longer, they count as several.
    /// </summary>
    public const int BytesPerRequest = 8 << 10;

    /// <summary>
    /// Messages in a public room, and deliveries of such messages by a server, for all rooms together.
    /// </summary>
    public static readonly Rate MessagesPerRoom = new(30, 300), PublicDeliveries = new(20_000, 100_000);

    /// <summary>Messages of each player that are delivered even if the room is over its limit.</summary>
    public static readonly Rate GuaranteedMessages = new(3 / Rate.Minute, 3);

    /// <summary>
    /// How many messages from strangers cause a notification, because the player may be in a match. Clients fetch the
    /// other messages later.
    /// </summary>
    public static readonly Rate StrangerNotifications = new(1, 20);

    /// <summary>The same error usually occurs for many players, so the first log entries are enough.</summary>
    public static readonly Rate LogEntries = new(1, 100);

    /// <summary>Log entries about each thing that the server depends on, see <see cref="DependencyMonitor"/>.</summary>
    public static readonly Rate OutageLogEntries = new(1 / Rate.Minute, 5);

    /// <summary>Stack traces of the same error in the log.</summary>
    public static readonly Rate LogStacks = new(1 / 60.0, 1);

    /// <summary>
    /// How long the response to a change is kept, in case the client repeats the request. After a payment that may
    /// happen much later.
    /// </summary>
    public static readonly TimeSpan ResponseLifetime = TimeSpan.FromHours(1),
        PaymentResponseLifetime = TimeSpan.FromDays(30);

    public static readonly HashSet<string> PaymentRequests = [nameof(BuyInTestShop), nameof(PayOrderInTestShop)];

    // ---- sizes

    /// <summary>
    /// Maximum bytes of a request: twice the longest row. Each connection may buffer this much of an unfinished
    /// request.
    /// </summary>
    public const int MaxRequestBytes = 128 << 10;

    /// <summary>
    /// Maximum bytes of a request before sign-in. The longest one contains the proof of a platform account.
    /// </summary>
    public const int MaxAnonymousRequestBytes = 48 << 10;

    /// <summary>
    /// How often a server continues to read long requests before sign-in. Few clients send such requests, and freeing
    /// the memory of thousands of them would delay all matches. IP addresses take turns.
    /// </summary>
    public static readonly Rate LongAnonymousRequests = new(200, 50);

    /// <summary>Bytes that are counted for each notification to a player, in addition to its length.</summary>
    public const int NotificationOverhead = 500;

    // ---- rooms. The class Properties limits their properties.

    /// <summary>Maximum players in a room.</summary>
    public const int MaxRoomPlayers = 20;

    /// <summary>Maximum characters of a room in the list of rooms, which every client can request.</summary>
    public const int MaxListingCharacters = 500;

    /// <summary>Maximum milliseconds for which a room waits for players who have left.</summary>
    public const int MaxRoomWaitMilliseconds = 600_000;

    /// <summary>Maximum changes of a room in one request.</summary>
    public const int MaxRoomUpdates = 50;

    public const int MaxRoomNameLength = 100;

    // ---- what others see

    public const int MaxNicknameLength = 31, MaxAvatarLength = 500, MaxRoomTitleLength = 60;
    public const int MaxPresenceEntries = 10, MaxPresenceLength = 200;

    /// <summary>Returns the limits of accounts and IP addresses, as the table in README.md.</summary>
    internal static string FormatTable()
    {
        var quotas = typeof(Limits).GetFields().Select(static field => field.GetValue(null)).ToArray();
        var rows = quotas.OfType<RateQuota>().Select(static a =>
            (a.Name, FormatRate(a.PerAccount), FormatRate(a.PerAddress), ""))
            .Concat(PerRequest.Values.Select(static a =>
                ($"`{a.Name}`", FormatRate(a.PerAccount), FormatRate(a.PerAddress), "")))
            .Concat(quotas.OfType<CapacityQuota>()
                .Select(static s => (s.Name, FormatSize(s.PerAccount), FormatSize(s.PerAddress),
                    FormatSize(s.PerServer))));
        return "| | per account | per IP address | per server |\n|---|---|---|---|"
            + string.Concat(rows.Select(static row => $"\n| {row.Item1} | {row.Item2} | {row.Item3} | {row.Item4} |"));

        static string FormatSize(long max) => max switch
        {
            >= 1 << 20 => $"{max >> 20} MB",
            > 0 => $"{max}",
            _ => ""
        };
    }

    /// <summary>Returns a rate as the table shows it.</summary>
    public static string FormatRate(Rate? rate)
    {
        return rate is { } limit ? $"{FormatFrequency(limit.PerSecond)}, {limit.Burst} at once" : "";

        static string FormatFrequency(double perSecond)
        {
            if (perSecond >= 1) return $"{perSecond:0.##} a second";
            if (perSecond * Rate.Minute >= 1) return $"{perSecond * Rate.Minute:0.##} a minute";
            return $"{perSecond * Rate.Hour:0.##} an hour";
        }
    }

    public static int GetJsonLength(JsonElement json) =>
        json.ValueKind == JsonValueKind.Undefined ? 0 : JsonMarshal.GetRawUtf8Value(json).Length;

    /// <summary>
    /// Checks a text that others see: neither empty nor too long, and without characters that break lines or can't be
    /// stored.
    /// </summary>
    public static string CheckText(string text, int maxLength, string name) =>
        text.Length <= maxLength && !string.IsNullOrWhiteSpace(text) && !text.Any(char.IsControl) ? text
        : throw new CloudException(CloudError.BadRequest, $"{name} must have 1 to {maxLength} characters");
}
