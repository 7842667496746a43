using System.Collections.Concurrent;
using System.Text.Json.Nodes;
using Velmora.Client.Gallery;
using Velmora.Client.Shop;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Presses every button on every page while the server is unreachable, refuses requests or sends no responses. A
/// message must tell the player about each failure. After the failure, pages must show the server's data, and the
/// player must be able to close them.
/// </summary>
public sealed class ButtonFailureTests
{
    public enum NetworkFailure { None, Unreachable, ResponseLost, Refused, NoResponse }

    /// <summary>
    /// Groups of pages, which take about equally long and are tested in parallel. If a page opens another one, such as
    /// a player's card, both must be in the same group.
    /// </summary>
    public enum Group { Friends, Players, Heroes, Matches, Others }

    /// <summary>
    /// Minimum number of request types that must have waited for a response. With fewer, the test would check hardly
    /// anything.
    /// </summary>
    const int MinDelayedRequestTypes = 2;

    /// <summary>
    /// Maximum number of rounds on a page. Before each round, the account is restored, because some buttons can only be
    /// pressed once, such as those that claim a reward.
    /// </summary>
    const int MaxRounds = 3;

    /// <summary>
    /// Requests that may fail without a message. Avatars and ranks just stay empty. The store takes the payment and
    /// notifies the server even without an order. Signing out always succeeds for the player. The client asks for a
    /// match on another device again before the next match begins.
    /// </summary>
    static readonly HashSet<string> silentRequests =
    [
        nameof(FindPlayers), nameof(SetPresence), nameof(MarkRead), nameof(PlaceOrder), nameof(SignOut),
        nameof(GetCurrentMatch)
    ];

    /// <summary>Requests that the client repeats later, as soon as it can reach the server.</summary>
    static readonly HashSet<string> deferredRequests =
    [
        nameof(SaveSettings), nameof(SetMailType),
        .. typeof(IQueuedChange<>).Assembly.GetTypes()
            .Where(static type => type.GetInterfaces()
                .Any(static kind => kind.IsGenericType && kind.GetGenericTypeDefinition() == typeof(IQueuedChange<>)))
            .Select(static type => type.Name)
    ];

    /// <summary>
    /// Prefix of the buttons that open a mail and mark it as read. If the request to mark it fails, the client repeats
    /// the request when the mailbox is opened the next time.
    /// </summary>
    const string MailRowPrefix = "mail, mail/MailView/itemParent/";

    /// <summary>Buttons that need a room with other players. <c>OfflineLobbyTests</c> presses them.</summary>
    public static readonly string[] RoomButtons =
    [
        "rooms/joinPrivateRoomBtn", "rooms/joinPrivateRoomInputField", "rooms/joinRoom",
        "team/addFriendBtn", "team/inviteBtn", "team/lobbyReturnBtn", "team/matchCancelBtn", "team/startMatchingBnt"
    ];

    /// <summary>Buttons that aren't pressed here, and why.</summary>
    static readonly string[] excludedButtons =
    [
        .. RoomButtons,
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
    static readonly string[] unclosablePanels = ["catchup", "loading", "matching", "picker", "ready", "result"];

    /// <summary>The button whose press has started the current code, even if others were pressed later.</summary>
    static readonly AsyncLocal<string?> pressedButton = new();

    readonly ConcurrentQueue<string> failedRequests = [], delayedRequests = [];
    readonly ConcurrentDictionary<Guid, bool> lostResponses = [];
    NetworkFailure activeFailure;
    string lastButton = "";
    TaskCompletionSource resumption = new();
    int heldRequestCount;

    async Task<Response> Intercept(Envelope envelope, Func<Task<Response>> send)
    {
        bool isExempt = silentRequests.Contains(envelope.Name)
            || envelope.Name == nameof(GetPlayersRows)
            && envelope.Body.GetRawText().Contains($"\"{PlayerRank.Class}\"");
        if (activeFailure == NetworkFailure.None || pressedButton.Value != lastButton || isExempt) return await send();
        // The server never refuses settings, nor the message that a mail has been read.
        if (activeFailure == NetworkFailure.Refused && envelope.Name is nameof(SaveSettings) or nameof(SetMailType))
            return await send();
        if (activeFailure == NetworkFailure.NoResponse)
        {
            delayedRequests.Enqueue(envelope.Name);
            Interlocked.Increment(ref heldRequestCount);
            await resumption.Task;
            Interlocked.Decrement(ref heldRequestCount);
            return await send();
        }
        failedRequests.Enqueue(envelope.Name);
        if (activeFailure == NetworkFailure.Unreachable)
            throw new CloudException(CloudError.NoResponse, "the server can't be reached");
        if (activeFailure == NetworkFailure.Refused) return new(default, CloudError.Outdated, "no");
        var response = await send();
        return lostResponses.TryAdd(envelope.Number, true) ? throw new IOException("the response is lost") : response;
    }

    [Fact]
    public void Every_refusal_code_has_a_text()
    {
        var codes = typeof(CloudError).GetFields().Select(static reason => (int)reason.GetValue(null)!);
        Assert.Empty(codes.Except(ErrorTexts.Messages.Keys));
    }

    public static TheoryData<NetworkFailure, Group> Failures
    {
        get
        {
            var combinations = new TheoryData<NetworkFailure, Group>();
            foreach (var group in Enum.GetValues<Group>())
                foreach (var failure in Enum.GetValues<NetworkFailure>())
                    if (failure != NetworkFailure.None) combinations.Add(failure, group);
            return combinations;
        }
    }

    [Theory, Trait("Long", "very")]
    [MemberData(nameof(Failures))]
    public void Every_button_reports_a_failed_request_and_then_shows_the_state_of_the_server(NetworkFailure failure,
        Group group) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.OpenWebPage = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences, interceptor: Intercept);
        LoginManager.Instance = account.Login;
        var errors = new SortedSet<string>();
        string[] tables = [.. Panel.Tables.Where(table => IsInGroup(table, group))];
        var buttons = new ButtonCoverage(tables);
        foreach (string table in tables)
        {
            PageExplorer? explorer = null;
            for (int round = 0; round == 0 || round < MaxRounds && buttons.GetUnpressed(table).Any(); round++)
            {
                await account.Reset();
                explorer = new(test, table, explorer);
                await Press(explorer, failure, account, buttons, errors);
            }
        }
        errors.UnionWith(tables.SelectMany(buttons.GetUnpressed)
            .Select(static button => $"{button} is never pressed: see \"{nameof(excludedButtons)}\""));
        if (failure == NetworkFailure.NoResponse && delayedRequests.Distinct().Count() < MinDelayedRequestTypes)
            errors.Add($"only these requests waited for a response: {string.Join(", ", delayedRequests.Distinct())}");
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    });

    /// <summary>Finds every button that leads to a window that asks for money.</summary>
    [Theory, Trait("Long", "")]
    [InlineData(Group.Friends), InlineData(Group.Players), InlineData(Group.Heroes), InlineData(Group.Others)]
    public void Edition_without_payments_never_asks_for_money(Group group) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.OpenWebPage = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        LoginManager.Instance = account.Login;
        await account.Server.OverwriteRow(UserManager.Instance.ObjectId, static (Account row) => row.voucher = 0);
        UserManager.Instance.iapMode = IapMode.empty;
        var errors = new SortedSet<string>();
        int pressCount = 0;
        var tables = PageNumbers.Pages.Where(table =>
            IsInGroup(table, group) && Panel.CreateFor(table) is not PaymentPanel);
        foreach (string table in tables)
        {
            var explorer = new PageExplorer(test, table, null);
            await explorer.Open();
            while (await explorer.FindNextButton() is { } button)
            {
                pressCount++;
                explorer.Tap(button);
                await explorer.WaitForResponses();
                var prices = Texts(explorer.SceneRoots).Where(static text => text.AsSpan().ContainsAny("￥$€"));
                errors.UnionWith(prices.Select(text => $"{table}, {explorer.LastButton}: \"{text}\""));
                await explorer.Open();
            }
        }
        Assert.True(pressCount > 20, $"only {pressCount} buttons were pressed");
        Assert.True(errors.Count == 0, string.Join('\n', errors));

        static IEnumerable<string> Texts(IEnumerable<Node> nodes) =>
            nodes.Where(static node => node.Visible)
                .SelectMany(static node => Texts(node.Children).Prepend((node as Widget)?.Text ?? ""));
    });

    static bool IsInGroup(string table, Group group) =>
        group == (table is "friends" or "rankings" or "card" ? Group.Friends
        : Panel.CreateFor(table)!.GetType().Namespace!.Split('.')[2] switch
        {
            "Social" or "Lobby" or "Ranks" or "Profile" or "History" => Group.Players,
            "Heroes" or "Equipment" => Group.Heroes,
            "Match" => Group.Matches,
            _ => Group.Others
        });

    async Task Press(PageExplorer explorer, NetworkFailure failure, SampleAccount account, ButtonCoverage buttons,
        SortedSet<string> errors)
    {
        await explorer.Open();
        buttons.AddVisible(explorer.SceneRoots);
        bool mustClose = failure == NetworkFailure.NoResponse && !unclosablePanels.Contains(explorer.Table);
        if (mustClose && explorer.CloseAll() is { } stuckPanel)
            errors.Add($"{explorer.Table}, {stuckPanel} can't be closed");
        await explorer.Open();
        while (await explorer.FindNextButton() is { } button)
        {
            buttons.AddPressed(button);
            failedRequests.Clear();
            this.activeFailure = explorer.IsLastButtonNew ? failure : NetworkFailure.None;
            string name = $"{explorer.Table}, {explorer.LastButton}";
            var textsBeforeTap = explorer.ReadTexts();
            pressedButton.Value = lastButton = name;
            explorer.Tap(button);
            pressedButton.Value = null;
            if (this.activeFailure == NetworkFailure.NoResponse)
            {
                // By now the requests of this press have been sent.
                await explorer.WaitForResponses(() => Volatile.Read(ref heldRequestCount));
                if (mustClose && explorer.CloseAll() is { } openPanel)
                    errors.Add($"{name}, {openPanel} can't be closed before the response arrives");
                this.activeFailure = NetworkFailure.None;
                resumption.SetResult();
                resumption = new();
                await explorer.Open();
                await explorer.PressAgain();
                buttons.AddVisible(explorer.SceneRoots);
                continue;
            }
            bool needsNoMessage =
                failure == NetworkFailure.ResponseLost || name.StartsWith(MailRowPrefix, StringComparison.Ordinal);
            bool hasMessage = await explorer.WaitForResponses();
            // On a busy machine, the message may appear long after the response. The test waits for seconds, not
            // minutes, because one run may find many buttons without a message.
            for (int i = 0; i < 200 && !failedRequests.IsEmpty && !hasMessage && !needsNoMessage; i++)
            {
                await Task.Delay(50);                   // real time: seconds are enough
                hasMessage = await explorer.WaitForResponses();
            }
            buttons.AddVisible(explorer.SceneRoots);
            if (!failedRequests.IsEmpty && failure != NetworkFailure.ResponseLost)
            {
                int code = failure == NetworkFailure.Unreachable ? CloudError.NoResponse : CloudError.Outdated;
                string reason = MenuManager.Localization(ErrorTexts.GetMessage(code));
                errors.UnionWith(explorer.ShownMessages.Where(text => text != reason)
                    .Select(text => $"{name}, shows the wrong reason: \"{text}\""));
            }
            if (!failedRequests.IsEmpty && !hasMessage && !needsNoMessage)
                errors.Add(
                    $"{name}, no message about a failed request: {string.Join(", ", failedRequests.Distinct())}");
            bool mayChangeData = failure == NetworkFailure.ResponseLost || TapDataStorage.Instance.HasUnsentChanges
                || failedRequests.Any(deferredRequests.Contains);
            this.activeFailure = NetworkFailure.None;
            await explorer.Open();
            if (failedRequests.IsEmpty) continue;
            var differences = await CompareWithServer();
            if (!mayChangeData) differences.AddRange(explorer.FindChanges(textsBeforeTap));
            differences.AddRange(await explorer.FindDifferences(account));
            errors.UnionWith(differences.Select(error => $"{name}, {error}"));
            if (!explorer.Reaches(button)) continue;
            explorer.Tap(button);                      // with a connection, the button may lead to more buttons
            await explorer.Open();
            explorer.WaitForBalances();
        }
    }

    /// <summary>Finds differences between the player's data in this client and on the server.</summary>
    static async Task<List<string>> CompareWithServer()
    {
        var differences = new List<string>();
        foreach (var row in TapDataStorage.Instance.rowCaches)
        {
            if (row.IsGlobal || row.Class == PlayerProfile.Class || row.Latest is not { } clientRow) continue;
            string unsavedFields = string.Join(", ", clientRow.ChangedFields.Keys);
            if (await row.Request() is { } serverRow
                && (serverRow.UpdatedAt != clientRow.UpdatedAt || unsavedFields != ""))
                differences.Add($"differs from the server: {row.Class} {unsavedFields}");
        }
        return differences;
    }

    /// <summary>
    /// Remembers which buttons exist and which have been pressed. It includes hidden buttons, and leaves out the panels
    /// of a match.
    /// </summary>
    sealed class ButtonCoverage
    {
        readonly SortedSet<string> listedButtons = [];
        readonly HashSet<string> tappableWidgets = [], otherWidgets = [], pressedButtons = [];

        public ButtonCoverage(IEnumerable<string> tables)
        {
            foreach (string page in tables.Intersect(PageNumbers.Pages))
            {
                var table = new ScreenTable(DataPath.Combine("screens"), page);
                // Only IDs that exist with and without samples count. A screen may give a part another ID, and samples
                // may have IDs that no real row has.
                var tableIds = table.Parts.Select(part => table.CreatePart(part))
                    .Prepend(table.CreateTree(samples: false, withBackground: false));
                var usedIds = tableIds.SelectMany(GetButtonIds)
                    .Intersect(GetButtonIds(table.CreateTree(withBackground: false)));
                listedButtons.UnionWith(usedIds.Select(name => $"{page}/{name}"));
            }
        }

        static IEnumerable<string> GetButtonIds(JsonObject widget)
        {
            var childIds = (widget["kids"] as JsonArray ?? [])
                .SelectMany(static child => GetButtonIds(child!.AsObject()));
            return widget["tap"] != null && ((string?)widget["id"])?.Split(' ')[0] is { } name and not "shade"
                ? childIds.Prepend(name) : childIds;
        }

        /// <summary>
        /// Returns the buttons that haven't been pressed. Widgets that look like buttons but take no taps are left out,
        /// because players drag or hold them.
        /// </summary>
        public IEnumerable<string> GetUnpressed(string table)
        {
            if (!PageNumbers.Pages.Contains(table)) return [];
            return listedButtons.Except(otherWidgets).Union(tappableWidgets)
                .Except(pressedButtons).Except(excludedButtons)
                .Where(button => button.StartsWith(table + "/", StringComparison.Ordinal));
        }

        public void AddPressed(Widget button) => pressedButtons.Add(NameOf(button));

        public void AddVisible(IEnumerable<Node> nodes)
        {
            foreach (var node in nodes)
            {
                if (node is Widget { Name: not "shade" } widget)
                    (widget.IsButton ? tappableWidgets : otherWidgets).Add(NameOf(node));
                AddVisible(node.Children);
            }
        }

        static string NameOf(Node button)
        {
            string? name = button.Name != "" ? button.Name : button.Parent?.Name;
            return $"{Path.GetFileNameWithoutExtension(button.SourceFile)}/{name}";
        }
    }
}
