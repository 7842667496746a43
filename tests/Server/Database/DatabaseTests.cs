using Dapper;

namespace Velmora.Server.Tests;

public sealed class DatabaseTests
{
    [Fact]
    public async Task Of_changes_at_the_same_time_only_the_failed_ones_are_undone()
    {
        await using var server = await TestServer.Start();
        await using var database = Server.Database.At(server.Database);
        await database.Read(c => c.ExecuteAsync("create table note (number int primary key)"));
        var changes = Enumerable.Range(0, 20).Select(i => database.Change(async work =>
        {
            await work.Execute("insert into note values (@i)", new { i });
            return i % 5 > 0 ? i : throw new InvalidOperationException("broken");
        })).ToArray();
        for (int i = 0; i < changes.Length; i++)
            if (i % 5 > 0) Assert.Equal(i, await changes[i]);
            else await Assert.ThrowsAsync<InvalidOperationException>(() => changes[i]);
        Assert.Equal(Enumerable.Range(0, 20).Where(i => i % 5 > 0), await server.Sql<int>("select number from note order by number"));
    }
}
