/*
 * Turns bots/bots.json into assets: a behaviour graph for each pair of strength and role, and for
 * each role a blackboard initializer that refers to its graphs. Read checks the names first; then
 * CreateGraph merges the number tables and reads the states with them, and CreateLeaf makes the
 * action and decision objects by class name. Misspelt states, events, fields and words are
 * reported and reading goes on, while a wrong strength, role or leaf name throws at once.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Reads the bots' behaviour graph, and creates a version of it for each role and strength. The graph can contain words
/// instead of numbers. Some words have another value for each role or strength. "flee+nerve" is the sum of two words.
/// </summary>
sealed class BotReader(DataFolder data)
{
    /// <summary>
    /// Class names are part of the data format: a new concrete action or decision is found without
    /// registration, and renaming one breaks the data that uses it. Two such classes with the same
    /// simple name would make ToDictionary throw.
    /// </summary>
    static readonly Dictionary<string, Type> LeafTypes = typeof(BotReader).Assembly.GetTypes()
        .Where(t => !t.IsAbstract && (t.IsSubclassOf(typeof(BotAction)) || t.IsSubclassOf(typeof(BotDecision))))
        .ToDictionary(t => t.Name);

    readonly DataNode file = data.Read("bots/bots.json");

    public void Read()
    {
        // This must come first: FindGraph below looks strengths up directly, and a wrong name
        // there would fail without telling the place in the file.
        CheckNames();
        foreach (var (role, _) in file["roles"]!.Fields)
        {
            // The strengths table needs entries called gentle and strong, because the initializer
            // below looks them up by these names.
            var graphs = file["strengths"]!.Fields.ToDictionary(s => s.Name,
                s => new AssetRef<BotGraph>(CreateGraph(s.Name, role).Id));
            AssetRef<BotGraph> FindGraph(DataNode strength) => graphs[strength.Text];
            BotStep ReadStep(DataNode step) => new([.. step["foes"]!.Items.Select(FindGraph)],
                FindGraph(step["friends"]!),
                Matches: step["matches"] is { } matches ? (int)Fp.Parse(matches.Text) : int.MaxValue);
            data.Assets.Add(GetAssetName(role), new AIBlackboardInitializer
            {
                Gentle = graphs["gentle"], Strong = graphs["strong"],
                Casual = [.. file["casual"]!.Items.Select(ReadStep)],
                Ranked = [.. file["ranked"]!.Items.Select(ReadStep)],
            });
        }
    }

    /// <summary>
    /// Reports unknown roles and strengths. Without this, a transition that is only for a misspelt role never happens.
    /// </summary>
    /// <exception cref="DataException">A name or a table is missing, as in the data of older versions.</exception>
    void CheckNames()
    {
        foreach (string table in (string[])["strengths", "casual", "ranked", "numbers", "roles", "states"])
            if (file[table] == null) throw new DataException($"{file}: \"{table}\" is missing");
        string[] strengths = [.. file["strengths"]!.Fields.Select(s => s.Name)];
        string[] all = [.. strengths, .. file["roles"]!.Fields.Select(r => r.Name)];
        foreach (var step in file["casual"]!.Items.Concat(file["ranked"]!.Items))
            foreach (var strength in step["foes"]!.Items.Append(step["friends"]!)) Require(strength, strengths);
        foreach (var (_, state) in file["states"]!.Fields)
            foreach (var transition in state["go"]?.Items ?? [])
                foreach (var name in transition["only"]?.Items ?? []) Require(name, all);

        // Throws at the first unknown name, so the names after it aren't checked in that run.
        static void Require(DataNode name, string[] known)
        {
            if (!known.Contains(name.Text))
                throw new DataException($"{name}: there is no {name.Text}; choose one of {string.Join(", ", known)}");
        }
    }

    public static string GetAssetName(string role) => "bots/" + role;

    BotGraph CreateGraph(string strength, string role)
    {
        var numbersByWord = new Dictionary<string, Fp>();
        // Later tables overwrite earlier ones, so a role's value wins over a strength's, and both
        // win over the general numbers. If "flee" is 0.3 in numbers and 0.2 for the role, it is
        // 0.2 in this graph.
        foreach (var table in (DataNode[])[file["numbers"]!, file["strengths"]![strength]!, file["roles"]![role]!])
            foreach (var (word, number) in table.Fields) numbersByWord[word] = Fp.Parse(number.Text);
        // States are referred to by their position in this list, so the graph's states must keep
        // the order of the file.
        var states = file["states"]!.Fields;
        string[] events = [.. file["events"]!.Items.Select(e => e.Text)];
        string[] keys = [.. file["blackboard"]!.Fields.Select(k => k.Name)];

        // Returns -1 if no name is given. An unknown name is reported and gives 0, so that reading
        // can go on and find more errors; Content.Load then rejects the data.
        int FindState(DataNode? name)
        {
            if (name == null) return -1;
            int index = states.FindIndex(s => s.Name == name.Text);
            if (index < 0)
                data.ReportError(name, $"there is no state {name.Text}; "
                    + $"choose one of {string.Join(", ", states.Select(s => s.Name))}");
            return Math.Max(index, 0);
        }

        // One match is enough: "only" with a strength and a role lets the transition into all
        // graphs of that strength and all graphs of that role, not just into the graph of both.
        bool AppliesHere(DataNode transition) => transition["only"] is not { } allowedNames
            || allowedNames.Items.Any(o => o.Text == strength || o.Text == role);

        BotGraph.Transition ReadTransition(DataNode transition)
        {
            var delayNode = transition["after"];
            // A text that names a blackboard key wins over a number word: the key's index is
            // stored and Delay stays 0. Other texts and numbers go to ReadNumber.
            int delayKey = delayNode is { IsText: true } ? Array.IndexOf(keys, delayNode.Text) : -1;
            int eventIndex = transition["on"] is { } eventNode ? Array.IndexOf(events, eventNode.Text) : -1;
            if (eventIndex < 0 && transition["on"] is { } unknownEvent)
                data.ReportError(unknownEvent,
                    $"there is no event {unknownEvent.Text}; choose one of {string.Join(", ", events)}");
            // Target is -1 for "back", so a state with that name couldn't be reached by a
            // transition.
            return new()
            {
                Target = transition["to"]?.Text == "back" ? -1 : FindState(transition["to"]), Event = eventIndex,
                DelayKey = delayKey,
                Delay = delayNode == null || delayKey >= 0 ? 0 : ReadNumber(delayNode, numbersByWord),
                Conditions = [.. (transition["if"]?.Items ?? []).Select(ReadCondition)],
            };
        }

        (BotDecision, bool) ReadCondition(DataNode condition)
        {
            var negated = condition["not"];
            return (CreateLeaf<BotDecision>(negated ?? condition, numbersByWord), negated != null);
        }

        BotGraph.State ReadState((string Name, DataNode Value) state) => new()
        {
            Name = state.Name, Parent = FindState(state.Value["in"]), Start = FindState(state.Value["start"]),
            EnterActions = ReadActions(state.Value["enter"], numbersByWord),
            UpdateActions = ReadActions(state.Value["do"], numbersByWord),
            Transitions = [.. (state.Value["go"]?.Items ?? []).Where(AppliesHere).Select(ReadTransition)],
        };

        var graph = new BotGraph([.. states.Select(ReadState)], FindState(file["start"]), events, keys);
        return data.Assets.Add($"bots/{strength}/{role}", graph);
    }

    BotAction[] ReadActions(DataNode? list, Dictionary<string, Fp> numbersByWord) =>
        [.. (list?.Items ?? []).Select(a => CreateLeaf<BotAction>(a, numbersByWord))];

    /// <summary>Reads "Name" or { "Name": { parameters } }.</summary>
    T CreateLeaf<T>(DataNode node, Dictionary<string, Fp> numbersByWord) where T : class
    {
        string name = node.IsObject ? node.Fields[0].Name : node.Text;
        // The kind must fit too: a decision in a list of actions counts as unknown.
        if (!LeafTypes.TryGetValue(name, out var type) || !type.IsSubclassOf(typeof(T)))
        {
            var names = LeafTypes.Values.Where(l => l.IsSubclassOf(typeof(T))).Select(l => l.Name);
            throw new DataException($"{node}: there is no {typeof(T).Name} {name}; "
                + $"choose one of {string.Join(", ", names)}");
        }
        object leaf = Activator.CreateInstance(type)!;
        // Its numbers depend on the bot's strength alone, so the graph doesn't repeat them.
        if (leaf is CheckReactionTime check)
        {
            check.MinReactionTim = (int)numbersByWord["MinReactionTim"];
            check.MaxReactionTim = (int)numbersByWord["MaxReactionTim"];
        }
        // Parameters can only set public fields of type Fp or of an enum, and names must match in
        // case. Fields that the data leaves out keep the values they have after construction.
        foreach (var (field, value) in node.IsObject ? node.Fields[0].Value.Fields : [])
            if (type.GetField(field) is not { } fieldInfo)
                data.ReportError(value,
                    $"{name} has no \"{field}\"; it has {string.Join(", ", type.GetFields().Select(f => f.Name))}");
            else if (fieldInfo.FieldType == typeof(Fp)) fieldInfo.SetValue(leaf, ReadNumber(value, numbersByWord));
            else if (fieldInfo.FieldType.IsEnum && Enum.TryParse(fieldInfo.FieldType, value.Text, out var enumValue))
                fieldInfo.SetValue(leaf, enumValue);
            else data.ReportError(value, $"{field} can't be {value.Text}");
        return (T)leaf;
    }

    /// <summary>
    /// Words are looked up without trimming spaces: with flee = 0.25 and nerve = 0.5, "flee+nerve"
    /// gives 0.75, but in "flee + nerve" the word "flee " is unknown. Unknown words are reported
    /// and add nothing.
    /// </summary>
    Fp ReadNumber(DataNode value, Dictionary<string, Fp> numbersByWord)
    {
        if (value.IsNumber) return Fp.Parse(value.Text);
        Fp sum = 0;
        foreach (string word in value.Text.Split('+'))
            if (numbersByWord.TryGetValue(word, out Fp amount)) sum += amount;
            else data.ReportError(value,
                $"there is no word {word}; choose one of {string.Join(", ", numbersByWord.Keys)}");
        return sum;
    }
}
