using System.Text.Json;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;
using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Client.Core;

/// <summary>Checks all data of the game. <c>velmora check</c> tells the breaches, and so does the game when it can't start.</summary>
public static class DataCheck
{
    /// <param name="root">the data folder; none: the game's own</param>
    /// <returns>a line for each breach, with file, line and mend; none when all is well</returns>
    public static IReadOnlyList<string> Run(string? root = null)
    {
        var data = new DataFolder(root ?? DataPath.Root);
        if (!data.ReadAll()) return data.Complaints;
        var lessons = Directory.GetFiles(Path.Combine(data.Root, "tutorials"))
            .SelectMany(file => Try("tutorials/" + Path.GetFileName(file), () => Tutorial.Parse(File.ReadAllText(file))));
        var screens = new ScreenCheck(data.Root, static (art, looks) => new Stills(art, looks));
        return [.. ContentCheck.Run(data.Root), .. screens.Run(), .. RuleNumbers.Check(data.Root), .. PetHomeCheck.Run(data.Root), .. lessons,
            .. CheckTasks(data), .. Try("online/edition.json", () => CheckEdition(Edition.Read(data.Root)))];
    }

    /// <summary>Somebody has to report what a daily task waits for. The monthly card does its own by itself.</summary>
    static List<string> CheckTasks(DataFolder data)
    {
        foreach (var task in data.Read("online/tasks.json")["challenges"]?.Items ?? [])
            if (task["challengeId"]?.Text != TaskConstants.MonthlyCard && !MatchTasks.Actions.Contains(task["actionId"]?.Text))
                data.Complain(task, $"nobody reports \"{task["actionId"]?.Text}\": MatchTasks.cs needs a line for it, or the task waits for one of "
                    + string.Join(", ", MatchTasks.Actions));
        return data.Complaints;
    }

    static void CheckEdition(Edition edition)
    {
        if (!Enum.IsDefined(typeof(IapMode), edition.Payment))
            throw new JsonException($"there is no Payment {edition.Payment}; there are {string.Join(", ", Enum.GetNames<IapMode>())}");
    }

    static IEnumerable<string> Try(string file, Action read)
    {
        try { read(); }
        catch (JsonException fault) { return [$"data/{file}:{fault.LineNumber + 1 ?? 1}: {fault.Message.Split(" Path:")[0]}"]; }
        catch (DataException fault) { return [fault.Message]; }
        return [];
    }
}
