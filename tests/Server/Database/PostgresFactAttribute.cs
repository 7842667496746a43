using System.Runtime.CompilerServices;

namespace Velmora.Server.Tests;

/// <summary>A test that needs PostgreSQL. Without it, the test is skipped and names the command that runs it.</summary>
sealed class PostgresFactAttribute : FactAttribute
{
    public PostgresFactAttribute([CallerFilePath] string file = "")
    {
        if (TestServer.SharedDatabase == null)
            Skip = $"needs PostgreSQL: ./.ci/postgres {SqliteFactAttribute.GetCommand(file)}";
    }
}

/// <summary>A test that needs SQLite.</summary>
sealed class SqliteFactAttribute : FactAttribute
{
    public SqliteFactAttribute([CallerFilePath] string file = "")
    {
        if (TestServer.SharedDatabase != null) Skip = $"needs SQLite: {GetCommand(file)}";
    }

    public static string GetCommand(string file) =>
        $"./test --filter FullyQualifiedName~{Path.GetFileNameWithoutExtension(file)}";
}
