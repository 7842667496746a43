using Dapper;

namespace Velmora.Server;

static class SqlQuery
{
    /// <summary>
    /// Returns the condition that a stored field is true. Databases read it as "true" or as 1.
    /// </summary>
    /// <param name="row">the row's name in the query</param>
    public static string IsTrue(string field, string row = "record") =>
        $"cast({row}.data->>'{field}' as text) in ('1', 'true')";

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
