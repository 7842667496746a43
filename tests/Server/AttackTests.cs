using Velmora.Tools;

namespace Velmora.Server.Tests;

/// <summary>
/// A short run of everything that modified clients may try. <c>velmora attack</c> does the same for any length of time,
/// while others play.
/// </summary>
public sealed class AttackTests
{
    /// <summary>Match seconds per second, because some tricks take whole matches.</summary>
    const int MatchSpeed = 8;

    public static TheoryData<string> All => [.. Tricks.All.Keys];

    [Theory, Trait("Long", "")]
    [MemberData(nameof(All))]
    public Task Modified_clients_gain_nothing_by_any_trick(string trick) => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start(speed: MatchSpeed);
        Assert.Null(await server.MatchTime.RunDuring(Tricks.All[trick](server.Address)));
    }));

    [Fact]
    public async Task Invalid_messages_cause_no_internal_errors()
    {
        const int Players = 12;
        await using var server = await TestServer.Start();
        var players = await Task.WhenAll(Enumerable.Range(0, Players).Select(_ => server.Enter()));
        foreach (var (player, _) in players) await player.Request(new LoadPlayer());
        var mutations = new Mutations(seed: 1);
        await Task.WhenAll(players.Select(player => mutations.SendRequests(player.Connection, countPerKind: 3)));
        Assert.Empty(mutations.Errors);
        Assert.True(mutations.AcceptedCount > mutations.SentCount / 20,
            $"only {mutations.AcceptedCount} of {mutations.SentCount} messages were valid");
        var (mimi, user) = players[0];
        var foundPlayers = await mimi.Request(new FindPlayers(Id: user.Id));
        Assert.Equal(user.Id, foundPlayers.Single().User.Id);
    }
}
