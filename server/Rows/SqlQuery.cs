using Dapper;

namespace Velmora.Server;

static class SqlQuery
{
    /// <summary>
    /// Adds a parameter for each value, because some databases don't accept a list as a parameter. Returns the SQL
    /// list.
    /// </summary>
    public static string AddInClause(DynamicParameters values, string name, IEnumerable<string> items)
    {
        var names = new List<string> { "null" };                    // keeps the SQL list valid if there are no values
        foreach (string item in items)
        {
            names.Add($"@{name}_{names.Count}");
            values.Add(names[^1], item);
        }
        return $"({string.Join(", ", names)})";
    }
}
