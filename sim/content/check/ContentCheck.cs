using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Checks all game data: whether it can be read, whether everything that it refers to exists, and whether the values
/// are reasonable. Each error is one line with file, line and fix.
/// </summary>
public static class ContentCheck
{
    /// <param name="root">data folder; empty: the default one</param>
    /// <returns>the errors found</returns>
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
        catch (DataException exception)
        {
            data.Errors.Add(exception.Message);
        }
        return [.. data.Errors.Distinct()];
    }
}
