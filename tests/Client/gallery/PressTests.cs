using System.Collections.Concurrent;
using Velmora.Client.Gallery;
using Velmora.Client.Match;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Every button of every page is pressed while the server doesn't answer, while its answer is lost, and while it refuses. Whoever
/// adds one that keeps quiet about it, or that shows something else afterwards than the server knows, is found here without a word.
/// </summary>
public sealed class PressTests
{
    public enum Trouble { None, CutOff, AnswerLost, Refused }

    /// <summary>
    /// Pictures and ranks beside what was pressed: without an answer they are missing, and nothing wrong is said. And an order: the
    /// store asks for the money all the same, and tells the server.
    /// </summary>
    static readonly HashSet<string> asides = [nameof(FindPlayers), nameof(SetPresence), nameof(MarkRead), nameof(PlaceOrder)];

    /// <summary>What arrives by itself as soon as it can.</summary>
    static readonly HashSet<string> wishes = [nameof(SaveRows), .. typeof(IPosted<>).Assembly.GetTypes()
        .Where(static type => type.GetInterfaces().Any(static kind => kind.IsGenericType && kind.GetGenericTypeDefinition() == typeof(IPosted<>)))
        .Select(static type => type.Name)];

    /// <summary>A letter that he has read is told again when he looks into the box next time.</summary>
    const string ReadsLetter = "mail, mail/MailView/itemParent/row";

    /// <summary>Flows to all that a press leads to.</summary>
    static readonly AsyncLocal<string?> pressed = new();

    readonly ConcurrentQueue<string> failed = [];
    readonly ConcurrentDictionary<Guid, bool> lost = [];
    Trouble trouble;
    string now = "";

    async Task<Answer> Travel(Envelope envelope, Func<Task<Answer>> send)
    {
        if (trouble == Trouble.None || pressed.Value != now || asides.Contains(envelope.Name)) return await send();
        if (trouble == Trouble.Refused && envelope.Name == nameof(SaveRows)) return await send();                    // a matter of taste: no server refuses it
        failed.Enqueue(envelope.Name);
        if (trouble == Trouble.CutOff) throw new CloudException(Refused.NoAnswer, "there is no way");
        if (trouble == Trouble.Refused) return new(default, Refused.Gone, "no");
        var answer = await send();
        return lost.TryAdd(envelope.Number, true) ? throw new IOException("the answer is lost") : answer;
    }

    [Theory, Trait("Long", "")]
    [InlineData(Trouble.CutOff)]
    [InlineData(Trouble.AnswerLost)]
    [InlineData(Trouble.Refused)]
    [Trait("Needs", "server")]
    public void After_each_press_he_reads_what_is_so(Trouble trouble) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.Browse = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences, road: Travel);
        var faults = new SortedSet<string>();
        foreach (string table in Panel.Tables)
        {
            var finger = new Finger(test, table);
            await finger.Open();
            while (await finger.Find() is { } button)
            {
                failed.Clear();
                this.trouble = trouble;
                string name = $"{table}, {finger.Way}";
                var before = finger.Reads();
                pressed.Value = now = name;
                test.App.Stage.Tap(button);
                pressed.Value = null;
                bool isTold = await finger.Pass(), mayBeQuiet = trouble == Trouble.AnswerLost || name == ReadsLetter;
                // On a busy machine words may come a moment after the answer.
                for (int i = 0; i < 20 && !failed.IsEmpty && !isTold && !mayBeQuiet; i++)
                {
                    await Task.Delay(50);
                    isTold = await finger.Pass();
                }
                if (!failed.IsEmpty && !isTold && !mayBeQuiet)
                    faults.Add($"{name}, nothing is said: {string.Join(", ", failed.Distinct())}");
                bool mayHappen = trouble == Trouble.AnswerLost || TapDataStorage.Instance.HasUnheard || failed.Any(wishes.Contains);
                this.trouble = Trouble.None;
                await finger.Open();
                if (!failed.IsEmpty)
                    foreach (string fault in (string[])[.. await Differing(), .. mayHappen ? [] : finger.Changed(before), .. await finger.Misread(account)])
                        faults.Add($"{name}, {fault}");
                if (failed.IsEmpty || !finger.Reaches(button)) continue;
                test.App.Stage.Tap(button);                     // once more with a line: there may be more behind it
                await finger.Open();
            }
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    });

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

    /// <summary>Presses everything that it can reach, in a page and in whatever that opens.</summary>
    sealed class Finger(TestScene test, string table)
    {
        /// <summary>A word that says something, and a player whom one can find by it.</summary>
        const string somebody = "PurrfectStorm";
        const int Patience = 1000;

        readonly HashSet<string> done = [];

        /// <summary>What he had pressed last when he could reach a button for the first time.</summary>
        readonly Dictionary<string, string> openers = [];
        readonly HashSet<Node> read = [];
        Scene scene = null!;

        /// <summary>The page's own button, and what was pressed in the window that it has opened.</summary>
        public string Way { get; private set; } = "";

        Panel? Page => Panel.In(scene, table);

        public async Task Open()
        {
            await Until(static () => Outbox.Instance.Waiting.Count == 0 && !TapDataStorage.Instance.HasUnheard);
            bool isThere = scene != null && test.App.Scenes.All.Contains(scene);
            if (isThere && scene is GameScene && Page is { IsOpen: false } and not CharacterSelectionManager and var closed) closed.Open();    // a match lasts
            else if (!isThere || Page is not { IsOpen: true }) test.App.Scenes.Load(scene = PanelScene.Of(Panel.OfTable(table)!));
            await Until(() => Page is { IsOpen: true });
        }

        /// <summary>What stands on the page that he looks at.</summary>
        public Dictionary<string, string> Reads() => Page is { } page ? PageNumbers.Of(page, withWords: true) : [];

        /// <summary>Nothing has happened since then.</summary>
        public IEnumerable<string> Changed(Dictionary<string, string> before) => Reads()
            .Where(text => before.GetValueOrDefault(text.Key, text.Value) != text.Value)
            .Select(text => $"{text.Key} says \"{text.Value}\" in place of \"{before[text.Key]}\", and nothing has happened");

        /// <summary>The page as his game shows it now, against the same page elsewhere. What he had open stays so.</summary>
        public async Task<IEnumerable<string>> Misread(SampleAccount account)
        {
            if (scene is GameScene) return [];
            var (_, odd) = await PageNumbers.Compare([table], _ => Read(),
                pages => account.Elsewhere(test.Remembered, device => PageNumbers.Read(device, pages, withWords: true)));
            Assert.True(await TapDataStorage.Instance.ComeIn());            // a cat that is visited elsewhere has changed
            return odd.Select(static text => $"{text.Key} says \"{text.Value.Own}\", and \"{text.Value.Anew}\" holds");
        }

        async Task<Dictionary<string, string>> Read()
        {
            var page = Panel.AddTo(scene, Panel.OfTable(table)!);
            PanelScene.Open(page);
            await PageNumbers.Settle(test.App);
            var all = PageNumbers.Of(page, withWords: true);
            page.Widgets.Destroy();
            test.App.Preferences.Save();
            return all;
        }

        async Task Until(Func<bool> happened)
        {
            for (int i = 0; i < Patience; i++)
            {
                await Pass();
                if (happened()) return;
            }
            Assert.Fail($"{table} doesn't come to rest after {Way}");
        }

        /// <summary>Every field that he can reach has something sensible in it, as far as it takes that.</summary>
        void Write()
        {
            foreach (var place in Buttons(scene.Root).Where(static button => button.Look is "field").ToArray())
            {
                test.App.Stage.Tap(place);
                if (test.App.Stage.Focus is TextField { Text: "" } field) field.Typed(field.Most == InRoom.KeyLength ? "123456" : somebody);
                test.App.Stage.SetFocus(null);
            }
        }

        /// <summary>What a press has closed is opened again for the buttons that are left in it.</summary>
        public async Task<Widget?> Find()
        {
            if (Next() is { } near) return near;
            while (scene is not GameScene && openers.Keys.FirstOrDefault(way => !done.Contains(way)) is { } left)
            {
                test.App.Scenes.Load(scene = PanelScene.Of(Panel.OfTable(table)!));
                Way = "";
                await Open();
                foreach (string step in Road(left).Reverse())
                {
                    if (Reached().FirstOrDefault(open => open.Way == step).Button is not { } button) break;
                    Way = step;
                    test.App.Stage.Tap(button);
                    await Pass();
                }
                if (Next() is { } far) return far;
                done.Add(left);                                 // nothing leads there any more
            }
            return null;
        }

        IEnumerable<string> Road(string way)
        {
            while ((way = openers.GetValueOrDefault(way, "")) != "") yield return way;
        }

        /// <summary>What lies uppermost comes first.</summary>
        Widget? Next()
        {
            test.App.Stage.Lay();
            Write();
            foreach (var (_, way) in Reached()) openers.TryAdd(way, Way);
            foreach (var layer in Layers)
            {
                var (button, way) = Reached(layer).Where(open => !done.Contains(open.Way)).OrderBy(static open => Turn(open.Button)).FirstOrDefault();
                if (button != null)
                {
                    done.Add(Way = way);
                    return button;
                }
                if (layer == Page?.Widgets) return null;
                if (layer.Kids.Count > 0 && layer.Name != "messages") layer.Visible = false;         // all is done here
            }
            return null;
        }

        /// <summary>The uppermost one first.</summary>
        Node[] Layers => [.. scene.Root.Kids.Where(static layer => layer.IsShown).Reverse()];

        IEnumerable<(Widget Button, string Way)> Reached() => Layers.SelectMany(Reached);

        IEnumerable<(Widget Button, string Way)> Reached(Node layer)
        {
            string way = layer == Page?.Widgets ? "" : Way.Split(" > ")[0] + " > ";
            return Buttons(layer).Select(button => (button, way + Path(button)));
        }

        IEnumerable<Widget> Buttons(Node node) =>
            !node.Visible ? [] : (node is Rows ? Ends(node) : node.Kids.SelectMany(Buttons)).Concat(node is Widget button && Reaches(button) ? [button] : []);

        /// <summary>
        /// Of a list's rows two are enough: what he has mostly comes first, and last what he could have. A match doesn't wait for so many.
        /// </summary>
        IEnumerable<Widget> Ends(Node rows)
        {
            Widget[][] all = [.. rows.Kids.Select(row => Buttons(row).ToArray()).Where(static row => row.Length > 0)];
            return all.Length > 1 && scene is not GameScene ? all[0].Concat(all[^1]) : all.FirstOrDefault() ?? [];
        }

        /// <summary>First what lies on a page, then its tabs, and last of all the ways out.</summary>
        static int Turn(Widget button) =>
            button.Name is "close" or "closeBtn" or "back" or "cancelLabel" or "shade" ? 2 : button.Name.StartsWith("toggle", StringComparison.Ordinal) ? 1 : 0;

        public bool Reaches(Widget button) =>
            button is { IsButton: true, IsActive: true, IsShown: true } && test.App.Stage.Root.Hit(button.Place.Middle) is { } hit
                && PanelSceneTests.IsIn(hit, button);

        static string Path(Node node) => node.Parent is not { Parent.Parent: not null } outer ? node.Name
            : $"{Path(outer)}/{(outer is Rows && node != outer.Kids[0] ? "other " : "")}{node.Name}";

        /// <summary>He reads something new, or sees that it is on its way.</summary>
        bool IsTold() => Outbox.Instance.Waiting.Count > 0 || TapDataStorage.Instance.HasUnheard
            || test.App.Scenes.All.Any(
                scene => scene.Root.Seek("unanswered") is { IsShown: true } || scene.Root.ComponentBelow<MessagesUI>() is { } messages
                    && messages.Rows.Count(read.Add) > 0);

        /// <summary>A moment passes, and whatever was asked has its answer.</summary>
        /// <returns>whether he was told something</returns>
        public async Task<bool> Pass()
        {
            bool isTold = IsTold();
            for (int quiet = 0; quiet < 3; quiet++)
            {
                for (; Cloud.Connection.Unanswered > 0; quiet = 0) await Task.Delay(1);
                for (int i = 0; i < 3; i++)
                {
                    test.Run(.05f, .05f);
                    isTold |= IsTold();
                }
                await Task.Delay(1);
            }
            return isTold;
        }
    }
}
