/*
 * Validates the pet home's tables against the rules that use them and against the picture files
 * they name. The static Run opens the data folder, builds an instance whose fields load both
 * tables, and goes through the checks in sequence. A broken rule goes through Require to the data
 * folder's error reporting, and checking continues, so one run can show many mistakes. A missing
 * list or a malformed number throws a DataException instead, which skips the remaining checks and
 * adds its message to the same errors that Run returns.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>Checks that the tables of the pet home are complete, and that no player gets stuck with them.</summary>
public sealed class PetHomeCheck(DataFolder data)
{
    const string HomeFile = "pethome/pethome.json", FindsFile = "pethome/collections.json";
    const string FurnitureFile = "art/ui/petroom.svg";
    const int ToyCount = 5;

    readonly DataNode table = data.Read(HomeFile), finds = data.Read(FindsFile);

    /// <param name="root">the data folder, all files of which must be readable</param>
    /// <returns>one line for each error, with file, line and fix</returns>
    public static IReadOnlyList<string> Run(string root)
    {
        var data = new DataFolder(root);
        // The constructor belongs inside the try because its field initializers already read both
        // tables, and a DataException from there must also become an error line.
        try { new PetHomeCheck(data).Run(); }
        catch (DataException exception) { data.Errors.Add(exception.Message); }
        return data.Errors;
    }

    void Run()
    {
        CheckLists();
        CheckFoodAndToys();
        CheckOutings();
        CheckFinds();
        CheckGrowth();
    }

    void CheckLists()
    {
        foreach (string list in (string[])["cats", "foods", "toys", "events"])
            for (int i = 0; i < GetEntries(list).Count; i++)
            {
                var entry = GetEntries(list)[i];
                // Number returns 0 for a missing field, so the first entry passes without an id,
                // while any later one is reported.
                Require(Number(entry, "id") == i, entry,
                    $"the id must be {i}, its position in the list; add new entries at the end");
                if (list is "foods" or "toys")
                    Require(Number(entry, "iconIndex") == i, entry,
                        $"the iconIndex must be {i}, its position in the list");
            }
        // An entry counts as unconditional whether "conditions" is absent or an empty list.
        // Without such an event, a cat that meets no condition would have no trip to plan.
        foreach (string list in (string[])["events", "chatBubblels"])
            Require(GetEntries(list).Exists(static node => node["conditions"] is not { Items.Count: > 0 }),
                table[list] ?? table, "at least one entry must have no conditions, so that every cat has a choice");
        foreach (var cat in GetEntries("cats")) data.RequireFile(cat, $"art/puppets/pet_{Number(cat, "id")}.svg");
    }

    void CheckFoodAndToys()
    {
        foreach (var food in GetEntries("foods"))
        {
            // Feed draws the number of diamonds from minValue to maxValue, both included, and
            // UpdateFood spreads them over the duration in hours. Reversed bounds can make
            // Random.Next throw.
            bool isValid = Number(food, "duration") >= 1 && Number(food, "minValue") > 0
                && Number(food, "minValue") <= Number(food, "maxValue");
            Require(isValid, food,
                "duration must be at least 1, minValue at least 1, and maxValue not less than minValue");
            data.RequireFile(food, $"art/items/food_{Number(food, "iconIndex")}.svg");
            data.RequireFile(food, $"art/items/food_{Number(food, "iconIndex")}_empty.svg");
        }
        foreach (var toy in GetEntries("toys"))
        {
            Require(Number(toy, "duration") >= 1, toy, "duration must be at least 1");
            data.RequireFile(toy, $"art/items/toy_{Number(toy, "iconIndex")}.svg");
        }
        Require(GetEntries("foods").Exists(static food => Number(food, "price") == 0), table["foods"] ?? table,
            "one food must have the price 0, or players without silverfish get stuck");
        Require(GetEntries("toys").Count == ToyCount, table["toys"] ?? table,
            $"there must be {ToyCount} toys, because the room has places for them");
        Require(GetEntries("pocketMoney").Count(static gift => Number(gift, "value") == 0) == 1,
            table["pocketMoney"] ?? table, "exactly one entry must have the value 0, which lets the player choose");
    }

    void CheckOutings()
    {
        // Costs are stored as negative silverFish, hence the minus sign. With trips of -50 and
        // -20, highestCost is 50: the cheaper trip needs a minValue of 70, which leaves 50 after
        // paying, and the dearer one needs 100.
        int highestCost = GetEntries("events").Max(static trip => -Number(trip, "silverFish"));
        foreach (var trip in GetEntries("events"))
        {
            int costs = -Number(trip, "silverFish");
            // If a trip has several "Money" conditions, the highest minValue decides. With none,
            // the minimum is 0, which only trips that cost nothing can pass.
            int minMoney = trip["conditions"]?.Items.Where(static condition => condition["key"]?.Text == "Money")
                .Select(static condition => Number(condition, "minValue")).DefaultIfEmpty().Max() ?? 0;
            // After the outing, the cat must still have enough for the most expensive one.
            Require(costs <= 0 || minMoney >= highestCost + costs, trip,
                "the outing may leave the cat without money; "
                    + $"add the condition \"Money\" with a minValue of {highestCost + costs}");
            Require(Number(trip, "emotion") >= 0 && Number(trip, "diamond") >= 0, trip,
                "emotion and diamond must not be negative");
            // OpenLetter silently skips a code that the collection doesn't know, so a typo would
            // otherwise show up only as a find that players never get.
            Require(GetFindCodes().Contains(GetFindCode(trip)), trip, $"{FindsFile} has no \"{GetFindCode(trip)}\"");
            data.RequireFile(trip, $"art/items/outing_{trip["name"]?.Text}.svg");
        }
    }

    void CheckFinds()
    {
        var found = GetEntries("events").Select(GetFindCode).ToHashSet();
        foreach (var find in finds["collectionDefines"]?.Items ?? [])
        {
            string code = find["code"]?.Text ?? "";
            Require(found.Contains(code), find, $"no outing in {HomeFile} brings this thing");
            // A find "shell" uses find_shell.svg and find_shell1.svg. A second find with the code
            // "shell1" would claim the latter as its main picture.
            Require(!GetFindCodes().Contains(code + "1"), find,
                $"\"{code}1\" is the name of its dark picture, so no other thing can have this code");
            // AddToCollection passes both values to Random.Next, which excludes the upper one: 5
            // and 8 give 5, 6 or 7.
            Require(Number(find, "minValue") < Number(find, "maxValue"), find, "minValue must be less than maxValue");
            Require(Number(find, "rarity") is >= 1 and <= 5, find, "rarity must be from 1 to 5");
            data.RequireFile(find, $"art/items/find_{code}.svg");
            data.RequireFile(find, $"art/items/find_{code}1.svg");
        }
    }

    void CheckGrowth()
    {
        int bookGrowth = PetConfigInfo.catleveltier.Sum();
        // If the drawing is missing, the empty text makes every lookup below report its own
        // missing id.
        string sheet = data.Has(FurnitureFile) ? System.IO.File.ReadAllText(Path.Combine(data.Root, FurnitureFile))
            : "";
        var levels = table.Find("homeGrowthValue", "growthValue")?.Items ?? [];
        RequireRising(levels, static level => Number(level));
        // An empty list fails here too. ReadNextStage raises the home level only when growth
        // exceeds the threshold.
        Require(levels is [.., var last] && Number(last) > bookGrowth, table["homeGrowthValue"] ?? table,
            $"the last level must end above {bookGrowth}, the growth of all books");
        // Wall ids count from 1, so the entry at index 0 needs room_wall_1.
        for (int i = 0; i < levels.Count; i++)
            Require(sheet.Contains($"id=\"room_wall_{i + 1}\""), levels[i],
                $"{FurnitureFile} has no room_wall_{i + 1}");

        var furniture = table.Find("homeGrowthValue", "unlockContent")?.Items ?? [];
        RequireRising(furniture, static piece => Number(piece, "value"));
        foreach (var piece in furniture)
        {
            Require(Number(piece, "value") <= bookGrowth, piece,
                $"value must not exceed {bookGrowth}, the growth of all books");
            Require(sheet.Contains($"id=\"room_{piece["name"]?.Text}\""), piece,
                $"{FurnitureFile} has no room_{piece["name"]?.Text}");
        }
    }

    void RequireRising(List<DataNode> entries, Func<DataNode, int> value)
    {
        // Equal neighbours pass: 10, 10, 20 is accepted, whereas 10, 30, 20 reports the entry with
        // 20.
        for (int i = 1; i < entries.Count; i++)
            Require(value(entries[i - 1]) <= value(entries[i]), entries[i], "the values must be in ascending order");
    }

    /// <summary>
    /// Built on the first call and then reused, because the checks ask for it once or more per trip
    /// and find.
    /// </summary>
    HashSet<string> GetFindCodes() =>
        findCodes ??= [.. (finds["collectionDefines"]?.Items ?? []).Select(static find => find["code"]?.Text ?? "")];
    HashSet<string>? findCodes;

    void Require(bool isValid, DataNode node, string fix)
    {
        if (!isValid) data.ReportError(node, fix);
    }

    List<DataNode> GetEntries(string list) =>
        table[list]?.Items ?? throw new DataException($"{table}: the list \"{list}\" is missing");

    static string GetFindCode(DataNode trip) => trip.Find("collection", "code")?.Text ?? "";
    /// <summary>
    /// An absent field counts as 0, so optional fields can be left out, and checks for at least 1
    /// also catch missing ones.
    /// </summary>
    static int Number(DataNode node, string name) => node[name] is { } field ? Number(field) : 0;
    /// <summary>
    /// Fractions, empty text and numbers beyond the int range throw as well.
    /// </summary>
    static int Number(DataNode node) => int.TryParse(node.Text, out int number) ? number
        : throw new DataException($"{node}: expected a whole number, not \"{node.Text}\"");
}
