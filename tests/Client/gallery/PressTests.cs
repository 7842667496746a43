using System.Collections.Concurrent;
using System.Text.Json.Nodes;
using Velmora.Client.Gallery;
using Velmora.Client.Lobby;
using Velmora.Client.Profile;
using Velmora.Client.Ranks;
using Velmora.Client.History;
using Velmora.Client.Shop;
using Velmora.Client.Social;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Every button of every page is pressed while there is no way to the server, while its answer is lost, while it refuses, and while it
/// keeps silent. Whoever adds one that keeps quiet about it, that shows something else afterwards than the server knows, that keeps the
/// player from leaving, or that isn't reached here, is told.
/// </summary>
public sealed class PressTests
{
    public enum Trouble { None, CutOff, AnswerLost, Refused, Silent }

    /// <summary>Pages on which one meets others, who can be pressed there, and all the rest: they are pressed beside each other.</summary>
    public enum Part { People, Things }

    static readonly string?[] people = [typeof(FriendsView).Namespace, typeof(RoomView).Namespace, typeof(LeaderboardView).Namespace,
        typeof(PlayerView).Namespace, typeof(PlayerRecordView).Namespace];

    /// <summary>Of the kinds of questions that people's pages ask, and things': or the silence has kept nobody waiting.</summary>
    const int FewestSilenced = 8;

    /// <summary>What a press has used up he has again so often.</summary>
    const int Lives = 3;

    /// <summary>
    /// Pictures and ranks beside what was pressed: without an answer they are missing, and nothing wrong is said. And an order: the
    /// store asks for the money all the same, and tells the server. Whoever signs out is gone, whatever the server says. And who may have a match
    /// on another device goes on to the next one, where he hears of it.
    /// </summary>
    static readonly HashSet<string> asides =
        [nameof(FindPlayers), nameof(SetPresence), nameof(MarkRead), nameof(PlaceOrder), nameof(SignOut), nameof(AskSeat)];

    /// <summary>What arrives by itself as soon as it can.</summary>
    static readonly HashSet<string> wishes = [nameof(SaveRows), .. typeof(IPosted<>).Assembly.GetTypes()
        .Where(static type => type.GetInterfaces().Any(static kind => kind.IsGenericType && kind.GetGenericTypeDefinition() == typeof(IPosted<>)))
        .Select(static type => type.Name)];

    /// <summary>A letter that he has read is told again when he looks into the box next time.</summary>
    const string ReadsLetter = "mail, mail/MailView/itemParent/";

    /// <summary>They need a room with others in it: <c>BrokenLineTests</c> press them there, while the line breaks.</summary>
    public static readonly string[] InRooms =
    [
        "rooms/joinPrivateRoomBtn", "rooms/joinPrivateRoomInputField", "rooms/joinRoom",
        "team/addFriendBtn", "team/inviteBtn", "team/lobbyReturnBtn", "team/matchCancelBtn", "team/startMatchingBnt"
    ];

    /// <summary>What isn't pressed here, and why.</summary>
    static readonly string[] beyond =
    [
        .. InRooms,
        // these ask nobody
        "builds/ClearBtn", "chat/newMessagePromptBtn", "chests/opening", "history/toggle0", "pass/starCat", "petboard/sliderCardView",
        "pethome/levelGain", "pethome/wish", "phrases/switchBtn", "profile/copyNameOther",
        "settings/beside", "settings/community", "settings/group", "tasks/cancelLabel", "team/stage",
        "matching/lobbyReturnBtn",                              // a search has it only in the team room
        "card/bannedBtn",                                       // for who keeps order in the chat: only an operator names him
        "dialogs/askAgain",                                     // where a page couldn't be read: see WaitingTests
        "pethome/chatboxEmailBtn",                              // the cat has to come home with a letter
        "profile/syncAvatar",                                   // the store knows his face
        "rewards/choice", "rewards/onCancel", "rewards/onConfirm"   // a hero chest, at the end of a season
    ];

    /// <summary>
    /// They end by themselves, as the way into a match and what has a clock; or their ways out are there only with what they are about: a search,
    /// the end of a match.
    /// </summary>
    static readonly string[] ending = ["loading", "matching", "picker", "ready", "result"];

    /// <summary>Flows to all that a press leads to.</summary>
    static readonly AsyncLocal<string?> pressed = new();

    readonly ConcurrentQueue<string> failed = [], silenced = [];
    readonly ConcurrentDictionary<Guid, bool> lost = [];
    Trouble trouble;
    string now = "";
    TaskCompletionSource silence = new();
    int held;

    async Task<Answer> Travel(Envelope envelope, Func<Task<Answer>> send)
    {
        bool isAside = asides.Contains(envelope.Name) || envelope.Name == nameof(FindRows) && envelope.Body.GetRawText().Contains($"\"{PlayerRank.Class}\"");
        if (trouble == Trouble.None || pressed.Value != now || isAside) return await send();
        if (trouble == Trouble.Refused && envelope.Name == nameof(SaveRows)) return await send();                    // a matter of taste: no server refuses it
        if (trouble == Trouble.Silent)
        {
            silenced.Enqueue(envelope.Name);
            Interlocked.Increment(ref held);
            await silence.Task;
            Interlocked.Decrement(ref held);
            return await send();
        }
        failed.Enqueue(envelope.Name);
        if (trouble == Trouble.CutOff) throw new CloudException(Refused.NoAnswer, "there is no way");
        if (trouble == Trouble.Refused) return new(default, Refused.Outdated, "no");
        var answer = await send();
        return lost.TryAdd(envelope.Number, true) ? throw new IOException("the answer is lost") : answer;
    }

    [Fact]
    public void The_server_has_no_reason_without_words() =>
        Assert.Empty(typeof(Refused).GetFields().Select(static reason => (int)reason.GetValue(null)!).Except(Reason.Words.Keys));

    [Theory, Trait("Long", "")]
    [InlineData(Trouble.CutOff, Part.People), InlineData(Trouble.CutOff, Part.Things)]
    [InlineData(Trouble.AnswerLost, Part.People), InlineData(Trouble.AnswerLost, Part.Things)]
    [InlineData(Trouble.Refused, Part.People), InlineData(Trouble.Refused, Part.Things)]
    [InlineData(Trouble.Silent, Part.People), InlineData(Trouble.Silent, Part.Things)]
    public void After_each_press_he_reads_what_is_so(Trouble trouble, Part part) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.Browse = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences, road: Travel);
        LoginManager.Instance = account.Login;
        var faults = new SortedSet<string>();
        string[] tables = [.. Panel.Tables.Where(table => IsOf(table, part))];
        var buttons = new Buttons(tables);
        foreach (string table in tables)
        {
            Finger? finger = null;
            for (int life = 0; life == 0 || life < Lives && buttons.Left(table).Any(); life++)
            {
                await account.BeginAgain();
                finger = new(test, table, finger);
                await Press(finger, trouble, account, buttons, faults);
            }
        }
        faults.UnionWith(tables.SelectMany(buttons.Left).Select(static button => $"{button} is never pressed: see \"{nameof(beyond)}\""));
        if (trouble == Trouble.Silent && silenced.Distinct().Count() < FewestSilenced)
            faults.Add($"only these have had no answer: {string.Join(", ", silenced.Distinct())}");
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    });

    /// <summary>Whoever leads to a window that takes money is found here.</summary>
    [Theory, Trait("Long", "")]
    [InlineData(Part.People), InlineData(Part.Things)]
    public void Where_no_money_is_taken_nothing_asks_for_it(Part part) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.Browse = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        LoginManager.Instance = account.Login;
        await account.Server.Give(UserManager.Instance.ObjectId, static (Account own) => own.voucher = 0);
        UserManager.Instance.iapMode = IapMode.empty;
        var faults = new SortedSet<string>();
        int pressed = 0;
        foreach (string table in PageNumbers.Pages.Where(table => IsOf(table, part) && Panel.OfTable(table) is not Counter))
        {
            var finger = new Finger(test, table, null);
            await finger.Open();
            while (await finger.Find() is { } button)
            {
                pressed++;
                finger.Tap(button);
                await finger.Pass();
                faults.UnionWith(
                    Texts(finger.Shown).Where(static text => text.AsSpan().ContainsAny("￥$€")).Select(text => $"{table}, {finger.Way}: \"{text}\""));
                await finger.Open();
            }
        }
        Assert.True(pressed > 50, $"only {pressed} buttons were pressed");
        Assert.True(faults.Count == 0, string.Join('\n', faults));

        static IEnumerable<string> Texts(IEnumerable<Node> nodes) =>
            nodes.Where(static node => node.Visible).SelectMany(static node => Texts(node.Kids).Prepend((node as Widget)?.Text ?? ""));
    });

    static bool IsOf(string table, Part part) => people.Contains(Panel.OfTable(table)!.GetType().Namespace) == (part == Part.People);

    async Task Press(Finger finger, Trouble trouble, SampleAccount account, Buttons buttons, SortedSet<string> faults)
    {
        await finger.Open();
        buttons.See(finger.Shown);
        bool canLeave = trouble == Trouble.Silent && !ending.Contains(finger.Table);
        if (canLeave && finger.Leave() is { } shut) faults.Add($"{finger.Table}, there is no way out of {shut}");
        await finger.Open();
        while (await finger.Find() is { } button)
        {
            buttons.Press(button);
            failed.Clear();
            this.trouble = finger.IsNew ? trouble : Trouble.None;
            string name = $"{finger.Table}, {finger.Way}";
            var before = finger.Reads();
            pressed.Value = now = name;
            finger.Tap(button);
            pressed.Value = null;
            if (this.trouble == Trouble.Silent)
            {
                await finger.Pass(() => Volatile.Read(ref held));             // what the press asks for has set out by now
                if (canLeave && finger.Leave() is { } kept) faults.Add($"{name}, there is no way out of {kept} before the answer comes");
                this.trouble = Trouble.None;
                silence.SetResult();
                silence = new();
                await finger.Open();
                await finger.Again();
                buttons.See(finger.Shown);
                continue;
            }
            bool isTold = await finger.Pass(), mayBeQuiet = trouble == Trouble.AnswerLost || name.StartsWith(ReadsLetter, StringComparison.Ordinal);
            // On a busy machine words may come long after the answer.
            for (int i = 0; i < 200 && !failed.IsEmpty && !isTold && !mayBeQuiet; i++)
            {
                await Task.Delay(50);                   // clock: seconds, not minutes, as one run names all buttons after which nothing is said
                isTold = await finger.Pass();
            }
            buttons.See(finger.Shown);
            string reason = MenuManager.Localization(Reason.Of(trouble == Trouble.CutOff ? Refused.NoAnswer : Refused.Outdated));
            if (!failed.IsEmpty && trouble != Trouble.AnswerLost)
                faults.UnionWith(finger.Heard.Where(text => text != reason).Select(text => $"{name}, he reads \"{text}\", and that isn't why"));
            if (!failed.IsEmpty && !isTold && !mayBeQuiet) faults.Add($"{name}, nothing is said: {string.Join(", ", failed.Distinct())}");
            bool mayHappen = trouble == Trouble.AnswerLost || TapDataStorage.Instance.HasUnheard || failed.Any(wishes.Contains);
            this.trouble = Trouble.None;
            await finger.Open();
            if (failed.IsEmpty) continue;
            foreach (string fault in (string[])[.. await Differing(), .. mayHappen ? [] : finger.Changed(before), .. await finger.Misread(account)])
                faults.Add($"{name}, {fault}");
            if (!finger.Reaches(button)) continue;
            finger.Tap(button);                                 // once more with a line: there may be more behind it
            await finger.Open();
            finger.Rest();
        }
    }

    /// <summary>What the player has, as his game shows it, against what the server knows.</summary>
    static async Task<List<string>> Differing()
    {
        var differing = new List<string>();
        foreach (var rows in TapDataStorage.Instance.all)
        {
            if (rows.IsGlobal || rows.Mine is not { } shown) continue;
            string own = string.Join(", ", shown.Changed.Keys);
            if (await rows.Read(isFresh: true) is { } known && (known.UpdatedAt != shown.UpdatedAt || own != ""))
                differing.Add($"the server knows something else: {rows.Class} {own}");
        }
        return differing;
    }

    /// <summary>All that could be pressed on pages outside of matches, be it hidden or only drawn, and what was.</summary>
    sealed class Buttons
    {
        readonly SortedSet<string> drawn = [];
        readonly HashSet<string> heard = [], deaf = [], pressed = [];

        public Buttons(IEnumerable<string> tables)
        {
            foreach (string page in tables.Intersect(PageNumbers.Pages))
            {
                var table = new ScreenTable(DataPath.Of("screens"), page);
                // Parts may have another name where they are used, and samples one that no row of the game has.
                drawn.UnionWith(table.Parts.Select(part => table.Part(part)).Prepend(table.Tree(samples: false, below: false)).SelectMany(Taps)
                    .Intersect(Taps(table.Tree(below: false))).Select(name => $"{page}/{name}"));
            }
        }

        static IEnumerable<string> Taps(JsonObject widget)
        {
            var below = (widget["kids"] as JsonArray ?? []).SelectMany(static kid => Taps(kid!.AsObject()));
            return widget["tap"] != null && ((string?)widget["id"])?.Split(' ')[0] is { } name and not "shade" ? below.Prepend(name) : below;
        }

        /// <summary>What is drawn as a button and hears no taps is dragged, or held.</summary>
        public IEnumerable<string> Left(string table) => !PageNumbers.Pages.Contains(table) ? []
            : drawn.Except(deaf).Union(heard).Except(pressed).Except(beyond).Where(button => button.StartsWith(table + "/", StringComparison.Ordinal));

        public void Press(Widget button) => pressed.Add(NameOf(button));

        public void See(IEnumerable<Node> nodes)
        {
            foreach (var node in nodes)
            {
                if (node is Widget { Name: not "shade" } widget) (widget.IsButton ? heard : deaf).Add(NameOf(node));
                See(node.Kids);
            }
        }

        static string NameOf(Node button) => $"{Path.GetFileNameWithoutExtension(button.Table)}/{(button.Name != "" ? button.Name : button.Parent?.Name)}";
    }
}
