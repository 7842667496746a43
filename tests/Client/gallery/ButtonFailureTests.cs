using System.Collections.Concurrent;
using System.Text.Json.Nodes;
using Velmora.Client.Gallery;
using Velmora.Client.Shop;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Presses every button on every page while the server is unreachable, refuses requests or sends no responses. The
/// player must read about each failure. After the failure, pages must show the server's data, and the player must be
/// able to close them.
/// </summary>
public sealed class ButtonFailureTests
{
    public enum NetworkFailure { None, CutOff, AnswerLost, Refused, Silent }

    /// <summary>
    /// Groups of pages, which take about equally long and are tested in parallel. If a page opens another one, such as
    /// a player's card, both must be in the same group.
    /// </summary>
    public enum Part { Friends, People, Heroes, Matches, Things }

    /// <summary>
    /// Minimum number of request types that must have waited for a response. With fewer, the test would check hardly
    /// anything.
    /// </summary>
    const int MinSilenced = 2;

    /// <summary>
    /// Maximum number of rounds on a page. Before each round, the account is restored, because buttons may have been
    /// used up.
    /// </summary>
    const int MaxRounds = 3;

    /// <summary>
    /// Requests that may fail without a message. Avatars and ranks just stay empty. The store takes the payment and
    /// notifies the server even without an order. Signing out always succeeds for the player. A match on another device
    /// is found before the next match begins.
    /// </summary>
    static readonly HashSet<string> optional =
    [
        nameof(FindPlayers), nameof(SetPresence), nameof(MarkRead), nameof(PlaceOrder), nameof(SignOut),
        nameof(GetCurrentMatch)
    ];

    /// <summary>Requests that the client repeats later, as soon as it can reach the server.</summary>
    static readonly HashSet<string> deferred =
    [
        nameof(SaveSettings), nameof(SetMailType),
        .. typeof(IPosted<>).Assembly.GetTypes()
            .Where(static type => type.GetInterfaces()
                .Any(static kind => kind.IsGenericType && kind.GetGenericTypeDefinition() == typeof(IPosted<>)))
            .Select(static type => type.Name)
    ];

    /// <summary>
    /// Buttons that mark a mail as read. If that request fails, the client repeats it when the mailbox is opened the
    /// next time.
    /// </summary>
    const string ReadsMail = "mail, mail/MailView/itemParent/";

    /// <summary>Buttons that need a room with other players. <c>OfflineLobbyTests</c> presses them.</summary>
    public static readonly string[] InRooms =
    [
        "rooms/joinPrivateRoomBtn", "rooms/joinPrivateRoomInputField", "rooms/joinRoom",
        "team/addFriendBtn", "team/inviteBtn", "team/lobbyReturnBtn", "team/matchCancelBtn", "team/startMatchingBnt"
    ];

    /// <summary>Buttons that aren't pressed here, and why.</summary>
    static readonly string[] excluded =
    [
        .. InRooms,
        // buttons that send no requests
        "builds/ClearBtn", "chat/newMessagePromptBtn", "chests/opening", "history/toggle0", "pass/starCat",
        "petboard/sliderCardView",
        "pethome/levelGain", "pethome/wish", "phrases/switchBtn", "profile/copyNameOther",
        "settings/beside", "settings/community", "settings/group", "tasks/cancelLabel", "team/stage",
        "matching/lobbyReturnBtn",                       // appears only during a search from the team room
        "card/bannedBtn",                                // for chat moderators, whom only an operator can appoint
        "dialogs/askAgain",                              // appears when a page can't be loaded: see LoadingOverlayTests
        "pethome/chatboxEmailBtn",                       // appears when the cat comes home with a letter
        "profile/syncAvatar",                            // needs an avatar from the store
        "rewards/choice", "rewards/onCancel", "rewards/onConfirm"   // only for a hero chest, at the end of a season
    ];

    /// <summary>
    /// Panels that this test can't close. Some close by themselves, such as the loading screen of a match. Others can
    /// only be left during a search or at the end of a match.
    /// </summary>
    static readonly string[] ending = ["loading", "matching", "picker", "ready", "result"];

    /// <summary>The button that was pressed. Everything that the press has started sees the same value.</summary>
    static readonly AsyncLocal<string?> pressed = new();

    readonly ConcurrentQueue<string> failed = [], silenced = [];
    readonly ConcurrentDictionary<Guid, bool> lost = [];
    NetworkFailure trouble;
    string now = "";
    TaskCompletionSource silence = new();
    int held;

    async Task<Response> Intercept(Envelope envelope, Func<Task<Response>> send)
    {
        bool isAside = optional.Contains(envelope.Name)
            || envelope.Name == nameof(GetPlayersRows)
            && envelope.Body.GetRawText().Contains($"\"{PlayerRank.Class}\"");
        if (trouble == NetworkFailure.None || pressed.Value != now || isAside) return await send();
        // The server never refuses settings, nor the message that a mail has been read.
        if (trouble == NetworkFailure.Refused && envelope.Name is nameof(SaveSettings) or nameof(SetMailType))
            return await send();
        if (trouble == NetworkFailure.Silent)
        {
            silenced.Enqueue(envelope.Name);
            Interlocked.Increment(ref held);
            await silence.Task;
            Interlocked.Decrement(ref held);
            return await send();
        }
        failed.Enqueue(envelope.Name);
        if (trouble == NetworkFailure.CutOff)
            throw new CloudException(CloudError.NoResponse, "the server can't be reached");
        if (trouble == NetworkFailure.Refused) return new(default, CloudError.Outdated, "no");
        var response = await send();
        return lost.TryAdd(envelope.Number, true) ? throw new IOException("the response is lost") : response;
    }

    [Fact]
    public void Every_refusal_code_has_a_text()
    {
        var codes = typeof(CloudError).GetFields().Select(static reason => (int)reason.GetValue(null)!);
        Assert.Empty(codes.Except(ErrorTexts.Messages.Keys));
    }

    public static TheoryData<NetworkFailure, Part> Failures
    {
        get
        {
            var all = new TheoryData<NetworkFailure, Part>();
            foreach (var part in Enum.GetValues<Part>())
                foreach (var trouble in Enum.GetValues<NetworkFailure>())
                    if (trouble != NetworkFailure.None) all.Add(trouble, part);
            return all;
        }
    }

    [Theory, Trait("Long", "very")]
    [MemberData(nameof(Failures))]
    public void Every_button_reports_a_failed_request_and_then_shows_the_state_of_the_server(NetworkFailure trouble,
        Part part) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.OpenWebPage = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences, interceptor: Intercept);
        LoginManager.Instance = account.Login;
        var errors = new SortedSet<string>();
        string[] tables = [.. Panel.Tables.Where(table => IsOf(table, part))];
        var buttons = new Buttons(tables);
        foreach (string table in tables)
        {
            PageExplorer? finger = null;
            for (int round = 0; round == 0 || round < MaxRounds && buttons.Left(table).Any(); round++)
            {
                await account.BeginAgain();
                finger = new(test, table, finger);
                await Press(finger, trouble, account, buttons, errors);
            }
        }
        errors.UnionWith(tables.SelectMany(buttons.Left)
            .Select(static button => $"{button} is never pressed: see \"{nameof(excluded)}\""));
        if (trouble == NetworkFailure.Silent && silenced.Distinct().Count() < MinSilenced)
            errors.Add($"only these requests waited for a response: {string.Join(", ", silenced.Distinct())}");
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    });

    /// <summary>Finds every button that leads to a window that asks for money.</summary>
    [Theory, Trait("Long", "")]
    [InlineData(Part.Friends), InlineData(Part.People), InlineData(Part.Heroes), InlineData(Part.Things)]
    public void Edition_without_payments_never_asks_for_money(Part part) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.OpenWebPage = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        LoginManager.Instance = account.Login;
        await account.Server.OverwriteRow(UserManager.Instance.ObjectId, static (Account row) => row.voucher = 0);
        UserManager.Instance.iapMode = IapMode.empty;
        var errors = new SortedSet<string>();
        int pressed = 0;
        var tables = PageNumbers.Pages.Where(table =>
            IsOf(table, part) && Panel.CreateFor(table) is not PaymentPanel);
        foreach (string table in tables)
        {
            var finger = new PageExplorer(test, table, null);
            await finger.Open();
            while (await finger.Find() is { } button)
            {
                pressed++;
                finger.Tap(button);
                await finger.WaitForAnswers();
                var prices = Texts(finger.Shown).Where(static text => text.AsSpan().ContainsAny("￥$€"));
                errors.UnionWith(prices.Select(text => $"{table}, {finger.LastButton}: \"{text}\""));
                await finger.Open();
            }
        }
        Assert.True(pressed > 20, $"only {pressed} buttons were pressed");
        Assert.True(errors.Count == 0, string.Join('\n', errors));

        static IEnumerable<string> Texts(IEnumerable<Node> nodes) =>
            nodes.Where(static node => node.Visible)
                .SelectMany(static node => Texts(node.Children).Prepend((node as Widget)?.Text ?? ""));
    });

    static bool IsOf(string table, Part part) =>
        part == (table is "friends" or "rankings" or "card" ? Part.Friends
        : Panel.CreateFor(table)!.GetType().Namespace!.Split('.')[2] switch
        {
            "Social" or "Lobby" or "Ranks" or "Profile" or "History" => Part.People,
            "Heroes" or "Equipment" => Part.Heroes,
            "Match" => Part.Matches,
            _ => Part.Things
        });

    async Task Press(PageExplorer finger, NetworkFailure trouble, SampleAccount account, Buttons buttons,
        SortedSet<string> errors)
    {
        await finger.Open();
        buttons.See(finger.Shown);
        bool canLeave = trouble == NetworkFailure.Silent && !ending.Contains(finger.Table);
        if (canLeave && finger.CloseAll() is { } shut) errors.Add($"{finger.Table}, {shut} can't be closed");
        await finger.Open();
        while (await finger.Find() is { } button)
        {
            buttons.Press(button);
            failed.Clear();
            this.trouble = finger.IsNew ? trouble : NetworkFailure.None;
            string name = $"{finger.Table}, {finger.LastButton}";
            var before = finger.Reads();
            pressed.Value = now = name;
            finger.Tap(button);
            pressed.Value = null;
            if (this.trouble == NetworkFailure.Silent)
            {
                // By now the requests of this press have been sent.
                await finger.WaitForAnswers(() => Volatile.Read(ref held));
                if (canLeave && finger.CloseAll() is { } kept)
                    errors.Add($"{name}, {kept} can't be closed before the response arrives");
                this.trouble = NetworkFailure.None;
                silence.SetResult();
                silence = new();
                await finger.Open();
                await finger.PressAgain();
                buttons.See(finger.Shown);
                continue;
            }
            bool mayBeQuiet =
                trouble == NetworkFailure.AnswerLost || name.StartsWith(ReadsMail, StringComparison.Ordinal);
            bool isTold = await finger.WaitForAnswers();
            // On a busy machine, the message may appear long after the response. The test waits for seconds, not
            // minutes, because one run may find many buttons without a message.
            for (int i = 0; i < 200 && !failed.IsEmpty && !isTold && !mayBeQuiet; i++)
            {
                await Task.Delay(50);                   // clock: seconds are enough
                isTold = await finger.WaitForAnswers();
            }
            buttons.See(finger.Shown);
            if (!failed.IsEmpty && trouble != NetworkFailure.AnswerLost)
            {
                int code = trouble == NetworkFailure.CutOff ? CloudError.NoResponse : CloudError.Outdated;
                string reason = MenuManager.Localization(ErrorTexts.GetMessage(code));
                errors.UnionWith(finger.ShownMessages.Where(text => text != reason)
                    .Select(text => $"{name}, shows the wrong reason: \"{text}\""));
            }
            if (!failed.IsEmpty && !isTold && !mayBeQuiet)
                errors.Add($"{name}, no message about a failed request: {string.Join(", ", failed.Distinct())}");
            bool mayHappen = trouble == NetworkFailure.AnswerLost || TapDataStorage.Instance.HasUnsentChanges
                || failed.Any(deferred.Contains);
            this.trouble = NetworkFailure.None;
            await finger.Open();
            if (failed.IsEmpty) continue;
            var differences = await CompareWithServer();
            if (!mayHappen) differences.AddRange(finger.Changed(before));
            differences.AddRange(await finger.FindDifferences(account));
            errors.UnionWith(differences.Select(error => $"{name}, {error}"));
            if (!finger.Reaches(button)) continue;
            finger.Tap(button);                      // with a connection, the button may lead to more buttons
            await finger.Open();
            finger.WaitForBalances();
        }
    }

    /// <summary>Finds differences between the player's data in this client and on the server.</summary>
    static async Task<List<string>> CompareWithServer()
    {
        var differing = new List<string>();
        foreach (var row in TapDataStorage.Instance.all)
        {
            if (row.IsGlobal || row.Class == PlayerProfile.Class || row.Latest is not { } shown) continue;
            string own = string.Join(", ", shown.ChangedFields.Keys);
            if (await row.Request() is { } known && (known.UpdatedAt != shown.UpdatedAt || own != ""))
                differing.Add($"differs from the server: {row.Class} {own}");
        }
        return differing;
    }

    /// <summary>
    /// Remembers which buttons exist and which have been pressed. It includes hidden buttons, and leaves out the panels
    /// of a match.
    /// </summary>
    sealed class Buttons
    {
        readonly SortedSet<string> drawn = [];
        readonly HashSet<string> tappable = [], notTappable = [], pressed = [];

        public Buttons(IEnumerable<string> tables)
        {
            foreach (string page in tables.Intersect(PageNumbers.Pages))
            {
                var table = new ScreenTable(DataPath.Combine("screens"), page);
                // A screen may give a part another ID, and samples may have IDs that no real row has.
                var own = table.Parts.Select(part => table.Part(part))
                    .Prepend(table.Tree(samples: false, below: false));
                var used = own.SelectMany(Taps).Intersect(Taps(table.Tree(below: false)));
                drawn.UnionWith(used.Select(name => $"{page}/{name}"));
            }
        }

        static IEnumerable<string> Taps(JsonObject widget)
        {
            var below = (widget["kids"] as JsonArray ?? [])
                .SelectMany(static child => Taps(child!.AsObject()));
            return widget["tap"] != null && ((string?)widget["id"])?.Split(' ')[0] is { } name and not "shade"
                ? below.Prepend(name) : below;
        }

        /// <summary>
        /// Returns the buttons that haven't been pressed. Widgets that look like buttons but take no taps are left out,
        /// because players drag or hold them.
        /// </summary>
        public IEnumerable<string> Left(string table)
        {
            if (!PageNumbers.Pages.Contains(table)) return [];
            return drawn.Except(notTappable).Union(tappable)
                .Except(pressed).Except(excluded)
                .Where(button => button.StartsWith(table + "/", StringComparison.Ordinal));
        }

        public void Press(Widget button) => pressed.Add(NameOf(button));

        public void See(IEnumerable<Node> nodes)
        {
            foreach (var node in nodes)
            {
                if (node is Widget { Name: not "shade" } widget)
                    (widget.IsButton ? tappable : notTappable).Add(NameOf(node));
                See(node.Children);
            }
        }

        static string NameOf(Node button)
        {
            string? name = button.Name != "" ? button.Name : button.Parent?.Name;
            return $"{Path.GetFileNameWithoutExtension(button.SourceFile)}/{name}";
        }
    }
}
