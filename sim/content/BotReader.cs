using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Reads the bots' behaviour graph, and creates a version of it for each role and strength. The graph can contain words
/// instead of numbers. Each role and strength then has its own values for these words. "flee+nerve" is the sum of two
/// words.
/// </summary>
sealed class BotReader(DataFolder data)
{
    static readonly Dictionary<string, Type> Leaves = typeof(BotReader).Assembly.GetTypes()
        .Where(t => !t.IsAbstract && (t.IsSubclassOf(typeof(BotAction)) || t.IsSubclassOf(typeof(BotDecision))))
        .ToDictionary(t => t.Name);

    readonly DataNode file = data.Read("bots/bots.json");

    public void Read()
    {
        foreach (var (role, _) in file["roles"]!.Fields)
        {
            var graphs = file["strengths"]!.Fields.ToDictionary(s => s.Name,
                s => new AssetRef<BotGraph>(CreateGraph(s.Name, role).Id));
            data.Assets.Add(NameFor(role), new AIBlackboardInitializer
            {
                Gentle = graphs["gentle"], Normal = graphs["normal"], Strong = graphs["strong"],
                Ranked = [.. file["ranked"]!.Items.Select(step =>
                    (graphs[step["foes"]!.Text], graphs[step["friends"]!.Text]))],
            });
        }
    }

    public static string NameFor(string role) => "bots/" + role;

    BotGraph CreateGraph(string strength, string role)
    {
        var words = file["strengths"]![strength]!.Fields.Concat(file["roles"]![role]!.Fields)
            .ToDictionary(f => f.Name, f => Fp.Parse(f.Value.Text));
        var states = file["states"]!.Fields;
        string[] events = [.. file["events"]!.Items.Select(e => e.Text)];
        string[] keys = [.. file["blackboard"]!.Fields.Select(k => k.Name)];

        int Find(DataNode? name)
        {
            if (name == null) return -1;
            int index = states.FindIndex(s => s.Name == name.Text);
            if (index < 0)
                data.ReportError(name, $"there is no state {name.Text}; "
                    + $"choose one of {string.Join(", ", states.Select(s => s.Name))}");
            return Math.Max(index, 0);
        }

        bool IsFor(DataNode transition) => transition["only"] is not { } only
            || only.Items.Any(o => o.Text == strength || o.Text == role);

        BotGraph.Transition ReadTransition(DataNode transition)
        {
            var after = transition["after"];
            int key = after is { IsText: true } ? Array.IndexOf(keys, after.Text) : -1;
            int eventIndex = transition["on"] is { } on ? Array.IndexOf(events, on.Text) : -1;
            if (eventIndex < 0 && transition["on"] is { } unknown)
                data.ReportError(unknown,
                    $"there is no event {unknown.Text}; choose one of {string.Join(", ", events)}");
            return new()
            {
                Target = transition["to"]?.Text == "back" ? -1 : Find(transition["to"]), Event = eventIndex,
                DelayKey = key,
                Delay = after == null || key >= 0 ? 0 : ReadNumber(after, words),
                Conditions = [.. (transition["if"]?.Items ?? []).Select(ConditionOf)],
            };
        }

        (BotDecision, bool) ConditionOf(DataNode condition)
        {
            var negated = condition["not"];
            return (Leaf<BotDecision>(negated ?? condition, words), negated != null);
        }

        BotGraph.State StateOf((string Name, DataNode Value) state) => new()
        {
            Name = state.Name, Parent = Find(state.Value["in"]), Start = Find(state.Value["start"]),
            EnterActions = Actions(state.Value["enter"], words), UpdateActions = Actions(state.Value["do"], words),
            Transitions = [.. (state.Value["go"]?.Items ?? []).Where(IsFor).Select(ReadTransition)],
        };

        var graph = new BotGraph([.. states.Select(StateOf)], Find(file["start"]), events, keys);
        return data.Assets.Add($"bots/{strength}/{role}", graph);
    }

    BotAction[] Actions(DataNode? list, Dictionary<string, Fp> words) =>
        [.. (list?.Items ?? []).Select(a => Leaf<BotAction>(a, words))];

    /// <summary>Reads "Name" or { "Name": { parameters } }.</summary>
    T Leaf<T>(DataNode node, Dictionary<string, Fp> words) where T : class
    {
        string name = node.IsObject ? node.Fields[0].Name : node.Text;
        if (!Leaves.TryGetValue(name, out var type) || !type.IsSubclassOf(typeof(T)))
        {
            var names = Leaves.Values.Where(l => l.IsSubclassOf(typeof(T))).Select(l => l.Name);
            throw new DataException($"{node}: there is no {typeof(T).Name} {name}; "
                + $"choose one of {string.Join(", ", names)}");
        }
        object leaf = Activator.CreateInstance(type)!;
        if (leaf is CheckReactionTime check)
        {
            check.MinReactionTim = (int)words["MinReactionTim"];
            check.MaxReactionTim = (int)words["MaxReactionTim"];
        }
        foreach (var (field, value) in node.IsObject ? node.Fields[0].Value.Fields : [])
            if (type.GetField(field) is not { } target)
                data.ReportError(value,
                    $"{name} has no \"{field}\"; it has {string.Join(", ", type.GetFields().Select(f => f.Name))}");
            else if (target.FieldType == typeof(Fp)) target.SetValue(leaf, ReadNumber(value, words));
            else if (target.FieldType.IsEnum && Enum.TryParse(target.FieldType, value.Text, out var chosen))
                target.SetValue(leaf, chosen);
            else data.ReportError(value, $"{field} can't be {value.Text}");
        return (T)leaf;
    }

    Fp ReadNumber(DataNode value, Dictionary<string, Fp> words)
    {
        if (value.IsNumber) return Fp.Parse(value.Text);
        Fp sum = 0;
        foreach (string word in value.Text.Split('+'))
            if (words.TryGetValue(word, out Fp amount)) sum += amount;
            else data.ReportError(value, $"there is no word {word}; choose one of {string.Join(", ", words.Keys)}");
        return sum;
    }
}
