using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Checks all data of the game: first that everything can be read and every name leads somewhere, then the rules that
/// keep numbers sane. Each breach is one line with file, line and what to mend.
/// </summary>
public static class ContentCheck
{
    /// <param name="root">the data folder; empty: the game's own</param>
    /// <returns>the breaches; none when all is well</returns>
    public static IReadOnlyList<string> Run(string root = "")
    {
        var data = new DataFolder(root.Length > 0 ? root : DataFolder.Find());
        try
        {
            var content = Content.Read(data, out var prototypes);
            new ObjectCheck(data, prototypes).Run();
            new AbilityCheck(data, prototypes).Run();
            new EquipmentCheck(data).Run();
            new MapCheck(data).Run();
            new HeroCheck(data, content).Run();
            new LookCheck(data, prototypes, content).Run();
            new EmoticonCheck(data).Run();
            new OnlineCheck(data, content).Run();
            new RewardCheck(data, content).Run();
            new TextCheck(data, prototypes, content).Run();
        }
        catch (DataException fault)
        {
            data.Complaints.Add(fault.Message);
        }
        return [.. data.Complaints.Distinct()];
    }
}
