using System.Runtime.InteropServices;
using System.Text.Json;

namespace Velmora.Server;

/// <param name="AtOnce">so often without waiting, for who has been quiet before</param>
/// <param name="LongestWait">seconds; who would wait longer is refused</param>
readonly record struct Rate(double PerSecond, int AtOnce, double LongestWait = 5);

/// <summary>
/// What players may ask for and leave here, so that nobody can take the server from the others. Whoever plays stays far below.
/// What rows of each class may hold stands in <see cref="Rights"/>, what a seat may add to a match in its relay.
/// </summary>
static class Limits
{
    // ---- calls

    /// <summary>Of an account, over all its connections to a machine.</summary>
    public static readonly Rate Calls = new(30, 300);

    /// <summary>From one address; a whole school may come from there.</summary>
    public static readonly Rate CallsOfHouse = new(1000, 10_000), StrangersCalls = new(100, 3000);

    /// <summary>Bytes of a call and its answer: longer ones count for several.</summary>
    public const int SizeOfCall = 8 << 10;

    /// <summary>Kilobytes that are written to the disk, of an account and from an address: 2 GB in an evening.</summary>
    public static readonly Rate Stored = new(16, 4 << 10), StoredOfHouse = new(100, 100 << 10);

    /// <summary>Connections at a time.</summary>
    public const int ConnectionsOfAccount = 10, ConnectionsOfHouse = 1000;

    /// <summary>Of an account. Whose session was pushed out by newer ones signs in again by himself.</summary>
    public const int Sessions = 20;

    /// <summary>Bytes that wait until a player takes them, and all at one address; and how long each waits.</summary>
    public const int Undelivered = 4 << 20, UndeliveredToHouse = 32 << 20;
    public static readonly TimeSpan LongestDelivery = TimeSpan.FromSeconds(30);

    /// <summary>From one address.</summary>
    public static readonly Rate NewAccounts = new(0.1, 300, LongestWait: 0);

    /// <summary>Calls that have a slower pace of their own, by the account.</summary>
    public static readonly Dictionary<string, Rate> Slower = new()
    {
        [nameof(SendMessage)] = new(2, 50),
        [nameof(WriteTo)] = new(2, 50),
        [nameof(AskFriendship)] = new(0.2, 50),
        [nameof(SetPresence)] = new(5, 30),
        [nameof(EnterMatch)] = new(2, 30),
        [nameof(MakeRoom)] = new(0.1, 10),
        [nameof(PlaceOrder)] = new(0.1, 50),
        [nameof(ExchangeCode)] = new(0.1, 10),                               // nobody finds one by trying
        [nameof(SeekRoom)] = new(5, 30),
        [nameof(WriteRoom)] = new(10, 100),
    };

    /// <summary>Matches that somebody begins, and all at one address: a match is much work, also when nobody plays it.</summary>
    public static readonly Rate NewMatches = new(1 / 60.0, 5), NewMatchesOfHouse = new(1, 200);

    /// <summary>Lines in a conversation that is open to all; and how often a machine hands one to somebody, over all of them.</summary>
    public static readonly Rate Spoken = new(30, 300), Heard = new(20_000, 100_000);

    /// <summary>What goes wrong goes wrong for everybody, again and again: the first lines say it.</summary>
    public static readonly Rate LogEntries = new(1, 100);

    /// <summary>Where in the code it was, for each such place.</summary>
    public static readonly Rate LogStacks = new(1 / 60.0, 1);

    /// <summary>Of rooms, from one address: nobody finds one by trying.</summary>
    public static readonly Rate Keys = new(0.1, 50);

    /// <summary>How long a change's answer is kept for who asks again. A player who has paid may ask much later.</summary>
    public static readonly TimeSpan AnswersKept = TimeSpan.FromHours(1), PaidAnswersKept = TimeSpan.FromDays(30);

    public static readonly HashSet<string> Paid = [nameof(BuyOnTrial), nameof(PayOrderOnTrial)];

    // ---- sizes

    /// <summary>Bytes of a call.</summary>
    public const int LargestCall = 256 << 10;

    /// <summary>Characters of all rows that one search gives.</summary>
    public const int LargestAnswer = 1 << 20;

    /// <summary>Of rows in one call.</summary>
    public const int Changes = 30;

    /// <summary>Conditions and orders of a search, and values in a list of one.</summary>
    public const int Conditions = 10, Listed = 500;

    /// <summary>Rows that a search may pass over.</summary>
    public const int Skipped = 10_000;

    // ---- rooms; how much they hold stands in Properties

    /// <summary>Players in a room, and rooms in which one keeps a place.</summary>
    public const int Players = 20, Places = 5;

    /// <summary>Milliseconds that a room waits for players who have gone.</summary>
    public const int Wait = 600_000;

    public const int Writes = 50, Sought = 50, RoomKey = 100;

    // ---- what others see

    public const int Nickname = 31, Avatar = 500, Message = 1000, RoomName = 60;
    public const int PresenceKeys = 10, PresenceText = 200;

    public static int SizeOf(JsonElement json) => json.ValueKind == JsonValueKind.Undefined ? 0 : JsonMarshal.GetRawUtf8Value(json).Length;

    /// <summary>A text that others see: neither longer nor empty, and without characters that break lines or can't be stored.</summary>
    public static string Check(string text, int longest, string what) =>
        text.Length <= longest && !string.IsNullOrWhiteSpace(text) && !text.Any(char.IsControl) ? text
        : throw new CloudException(Refused.BadRequest, $"{what} has 1 to {longest} characters");
}
