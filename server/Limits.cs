using System.Runtime.InteropServices;
using System.Text.Json;

namespace Velmora.Server;

/// <param name="AtOnce">so often without waiting, for who has been quiet before</param>
/// <param name="LongestWait">seconds; who would wait longer is refused</param>
readonly record struct Rate(double PerSecond, int AtOnce, double LongestWait = 5)
{
    public const double Minute = 60, Hour = 60 * Minute;
}

/// <summary>
/// What players may ask for and leave here, so that nobody can take the server from the others. Whoever plays stays far below.
/// The table in README.md is made from it. What rows of each class may hold stands in <see cref="Rights"/>, what a seat may add to
/// a match in its relay.
/// </summary>
static class Limits
{
    // ---- how often. From one address a whole school may come.

    public static readonly Allowance Calls = new("calls, each of 8 KB with its answer and what others hear of it", new(30, 300), new(1000, 10_000));

    /// <summary>Each line has its own part, too: enough to sign in, whatever comes over others from there.</summary>
    public static readonly Allowance StrangersCalls = new("the same before signing in, over a line", new(10, 50), new(100, 3000));

    /// <summary>
    /// Who wants what is hard to find comes after the others from then on (<see cref="Turns"/>). So does who holds up their changes: a
    /// database that is a file makes one after the other.
    /// </summary>
    public static readonly Allowance Looked = new("milliseconds for which the database looks for answers", new(100, 3000), new(1000, 20_000)),
        Changed = new("the same for changes, while others wait", new(20, 100), new(100, 300));

    /// <summary>2 GB in an evening.</summary>
    public static readonly Allowance Stored = new("KB written to the disk", new(16, 4 << 10), new(100, 100 << 10));

    /// <summary>Whatever it is: most that isn't a call costs little, but is counted nowhere else.</summary>
    public static readonly Allowance Said = new("KB said", new(300, 4 << 10), new(2000, 16 << 10));

    /// <summary>
    /// After an update or a pause of the server all come at once. Newcomers can't be told from who opens one after the other, so there have to be
    /// enough for both; and with <see cref="Strangers"/> each has time to sign in before the next ones push him out.
    /// </summary>
    public static readonly Allowance Opened = new("connections opened", null, new(300, 2000, LongestWait: 0));

    /// <summary>Beyond that newcomers wait for their turn, see <see cref="Newcomers"/>: a class of forty for two minutes.</summary>
    public static readonly Allowance NewAccounts = new("new accounts", null, new(20 / Rate.Minute, 300, LongestWait: 0));
    public static readonly Allowance SignIns = new("times signing in with a key, over a line", new(5, 50), new(10, 2000));

    /// <summary>One that nobody is in any more waits for its players for up to ten minutes. Each quick match begins in one.</summary>
    public static readonly Allowance NewRooms = new("rooms opened", new(6 / Rate.Minute, 20), new(2, 400), Own: .5);

    /// <summary>A match is much work, also when nobody plays it. Somebody may look at one hero after the other.</summary>
    public static readonly Allowance NewMatches = new("matches begun", new(2 / Rate.Minute, 10), new(1, 200), Own: .5);

    /// <summary>Nobody finds a private room by trying. Who knows its key comes in at his first try, however many his neighbours have had.</summary>
    public static readonly Allowance Keys = new("keys of private rooms tried", new(6 / Rate.Minute, 50), new(6 / Rate.Minute, 50), Own: .002);

    /// <summary>Of what all may say together nobody takes the largest part, however many he is.</summary>
    public static readonly Allowance Lines = new("lines to everybody", new(30 / Rate.Minute, 30), new(3, 100));

    /// <summary>Whoever writes to everybody fills the disk with what nobody reads.</summary>
    public static readonly Allowance NewTalks = new("players written to for the first time", new(6 / Rate.Minute, 50), new(1, 500));

    /// <summary>Calls that have a slower pace of their own, by the account.</summary>
    public static readonly Dictionary<string, Allowance> Slower = new Allowance[]
    {
        new(nameof(SendMessage), new(2, 50)),
        new(nameof(WriteTo), new(2, 50)),
        new(nameof(AskFriendship), new(12 / Rate.Minute, 50)),
        new(nameof(SetPresence), new(1, 30)),
        new(nameof(EnterMatch), new(2, 30)),
        new(nameof(PlaceOrder), new(6 / Rate.Minute, 50)),
        new(nameof(ExchangeCode), new(6 / Rate.Minute, 10)),                 // nobody finds one by trying
        new(nameof(SeekRoom), new(5, 30)),
        new(nameof(WriteRoom), new(10, 100)),
    }.ToDictionary(static slower => slower.What);

    // ---- how much at a time

    /// <summary>A machine with too many dies. Where there are too many, whoever has most at the busiest address loses his oldest one.</summary>
    public static readonly Share Connections = new("connections at a time", 10, 0, 10_000);

    /// <summary>Less than <see cref="Unopened"/>: behind that nobody is let in at all.</summary>
    public static readonly Share Strangers = new("of those where nobody has signed in", 0, 1000, 4000);

    /// <summary>Whose session was pushed out by newer ones signs in again by himself.</summary>
    public static readonly Share Sessions = new("devices that stay signed in", 20);

    /// <summary>Whoever doesn't end his calls is cut off, and whoever doesn't take what he has asked for.</summary>
    public static readonly Share Unanswered = new("size of all calls that wait for their answer", 2 << 20, 8 << 20, 64 << 20),
        Undelivered = new("what is on its way to him", 4 << 20, 32 << 20, 256 << 20);
    public static readonly TimeSpan LongestDelivery = TimeSpan.FromSeconds(30);

    public static readonly Share Seats = new("rooms in which he keeps a seat", 5);

    /// <summary>A game sends up to two, and a hundred may play in one house.</summary>
    public static readonly Share Messages = new("messages to a match in a tick", 4, 400);

    // ---- what all have together

    /// <summary>Connections over which nobody has said yet what he wants.</summary>
    public const int Unopened = 5000;

    /// <summary>Bytes that a connection takes from the network before somebody reads them: without that it would be a megabyte.</summary>
    public const int Unread = 16 << 10;

    /// <summary>Bytes of a call and its answer: longer ones count for several.</summary>
    public const int SizeOfCall = 8 << 10;

    /// <summary>Lines in a conversation that is open to all; and how often a machine hands one to somebody, over all of them.</summary>
    public static readonly Rate Spoken = new(30, 300), Heard = new(20_000, 100_000);

    /// <summary>Lines of each player that are heard there all the same when all together say too much.</summary>
    public static readonly Rate SpokenByOne = new(3 / Rate.Minute, 3);

    /// <summary>Lines of strangers that somebody is told of, however many write to him: he may be in a match. The others stand in the list.</summary>
    public static readonly Rate HeardOfStrangers = new(1, 20);

    /// <summary>What goes wrong goes wrong for everybody, again and again: the first lines say it.</summary>
    public static readonly Rate LogEntries = new(1, 100);

    /// <summary>How often one of the things that the server needs can be told to be missing.</summary>
    public static readonly Rate LogNeeds = new(1 / Rate.Minute, 5);

    /// <summary>Where in the code it was, for each such line.</summary>
    public static readonly Rate LogStacks = new(1 / 60.0, 1);

    /// <summary>How long a change's answer is kept for who asks again. A player who has paid may ask much later.</summary>
    public static readonly TimeSpan AnswersKept = TimeSpan.FromHours(1), PaidAnswersKept = TimeSpan.FromDays(30);

    public static readonly HashSet<string> Paid = [nameof(BuyOnTrial), nameof(PayOrderOnTrial)];

    // ---- sizes

    /// <summary>Bytes of a call: twice the longest row. So much of an unfinished one is kept for each line.</summary>
    public const int LargestCall = 128 << 10;

    /// <summary>The same before anybody has signed in: what other platforms say of him is the longest that he has to say.</summary>
    public const int LargestOfStrangers = 48 << 10;

    /// <summary>
    /// How often a machine reads on where a stranger has begun something long: hardly anybody has to, and tidying up the memory of thousands who do it
    /// for fun would hold up all matches. Addresses take turns.
    /// </summary>
    public static readonly Rate LongOfStrangers = new(200, 50);

    /// <summary>What a notice to one player counts for beside its length.</summary>
    public const int Notice = 500;

    /// <summary>Characters of all rows that one search gives.</summary>
    public const int LargestAnswer = 1 << 20;

    /// <summary>Of rows in one call.</summary>
    public const int Changes = 30;

    /// <summary>Conditions and orders of a search, and values in a list of one.</summary>
    public const int Conditions = 10, Listed = 500;

    /// <summary>Rows that a search may pass over.</summary>
    public const int Skipped = 10_000;

    // ---- rooms; how much they hold stands in Properties

    /// <summary>In a room.</summary>
    public const int Players = 20;

    /// <summary>Characters that a room has in the list, which all look at.</summary>
    public const int Line = 500;

    /// <summary>Milliseconds that a room waits for players who have gone.</summary>
    public const int Wait = 600_000;

    public const int Writes = 50, Sought = 50, RoomKey = 100;

    // ---- what others see

    public const int Nickname = 31, Avatar = 500, RoomName = 60;
    public const int PresenceKeys = 10, PresenceText = 200;

    /// <summary>What an account and an address may do and have, as README.md shows it.</summary>
    public static string Table()
    {
        var all = typeof(Limits).GetFields().Select(static field => field.GetValue(null)).ToArray();
        var rows = all.OfType<Allowance>().Select(static a => (a.What, Text(a.Account), Text(a.House), ""))
            .Concat(Slower.Values.Select(static a => ($"`{a.What}`", Text(a.Account), Text(a.House), "")))
            .Concat(all.OfType<Share>().Select(static s => (s.What, Number(s.Account), Number(s.House), Number(s.All))));
        return "| | an account | an address | all on one machine |\n|---|---|---|---|"
            + string.Concat(rows.Select(static row => $"\n| {row.Item1} | {row.Item2} | {row.Item3} | {row.Item4} |"));

        static string Number(long most) => most >= 1 << 20 ? $"{most >> 20} MB" : most > 0 ? $"{most}" : "";
    }

    /// <summary>As the table says it.</summary>
    public static string Text(Rate? rate)
    {
        return rate is { } known ? $"{Often(known.PerSecond)}, {known.AtOnce} at once" : "";

        static string Often(double perSecond) => perSecond >= 1 ? $"{perSecond:0.##} a second"
            : perSecond * Rate.Minute >= 1 ? $"{perSecond * Rate.Minute:0.##} a minute" : $"{perSecond * Rate.Hour:0.##} an hour";
    }

    public static int SizeOf(JsonElement json) => json.ValueKind == JsonValueKind.Undefined ? 0 : JsonMarshal.GetRawUtf8Value(json).Length;

    /// <summary>A text that others see: neither longer nor empty, and without characters that break lines or can't be stored.</summary>
    public static string Check(string text, int longest, string what) =>
        text.Length <= longest && !string.IsNullOrWhiteSpace(text) && !text.Any(char.IsControl) ? text
        : throw new CloudException(Refused.BadRequest, $"{what} has 1 to {longest} characters");
}
