using System.Text.Json;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;
using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Client.Core;

/// <summary>
/// Validates all data files. <c>velmora check</c> prints the errors, and so does the client if it can't start.
/// </summary>
public static class DataCheck
{
    /// <param name="root">the data folder; null for the folder of this client</param>
    /// <returns>one line per error with file, line and fix; empty if there are none</returns>
    public static IReadOnlyList<string> Run(string? root = null)
    {
        var data = new DataFolder(root ?? DataPath.Root);
        if (!data.ReadAll()) return data.Errors;
        var tutorialErrors = Directory.GetFiles(Path.Combine(data.Root, "tutorials"))
            .SelectMany(file => GetReadErrors("tutorials/" + Path.GetFileName(file),
                () => Tutorial.Parse(File.ReadAllText(file))));
        var screens = new ScreenCheck(data.Root, static (art, looks) => new LookRenderer(art, looks));
        return
        [
            .. ContentCheck.Run(data.Root),
            .. screens.Run(),
            .. RuleNumbers.Check(data.Root),
            .. PetHomeCheck.Run(data.Root),
            .. tutorialErrors,
            .. CheckTasks(data),
            .. GetReadErrors("online/edition.json", () => CheckEdition(Edition.Read(data.Root)))
        ];
    }

    /// <summary>
    /// Finds daily tasks that nobody could complete, because no match reports the action that they require. The task of
    /// the monthly card needs no match.
    /// </summary>
    static List<string> CheckTasks(DataFolder data)
    {
        foreach (var task in data.Read("online/tasks.json")["challenges"]?.Items ?? [])
            if (task["challengeId"]?.Text != TaskConstants.MonthlyCard
                && !MatchTasks.Actions.Contains(task["actionId"]?.Text))
                data.ReportError(task,
                    $"nothing reports \"{task["actionId"]?.Text}\": add it to MatchTasks.cs, or use one of "
                    + string.Join(", ", MatchTasks.Actions));
        return data.Errors;
    }

    static void CheckEdition(Edition edition)
    {
        if (Enum.IsDefined(typeof(IapMode), edition.Payment)) return;
        string validPayments = string.Join(", ", Enum.GetNames<IapMode>());
        throw new JsonException($"unknown Payment {edition.Payment}; use one of {validPayments}");
    }

    static IEnumerable<string> GetReadErrors(string file, Action read)
    {
        try { read(); }
        catch (JsonException error)
        {
            return [$"data/{file}:{error.LineNumber + 1 ?? 1}: {error.Message.Split(" Path:")[0]}"];
        }
        catch (DataException error) { return [error.Message]; }
        return [];
    }
}
