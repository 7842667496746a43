using Velmora.Tools;

namespace Velmora.Server.Tests;

/// <summary>
/// A short run of everything that modified clients may try. <c>velmora attack</c> does the same for any length of time,
/// while others play.
/// </summary>
public sealed class AttackTests
{
    /// <summary>Match seconds per second, because some tricks take whole matches.</summary>
    const int Haste = 8;

    public static TheoryData<string> All => [.. Tricks.All.Keys];

    [Theory, Trait("Long", "")]
    [MemberData(nameof(All))]
    public Task Modified_clients_gain_nothing_by_any_trick(string trick) => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start(speed: Haste);
        Assert.Null(await server.MatchTime.Follow(Tricks.All[trick](server.Address)));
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
        Assert.True(mutations.Done > mutations.Sent / 20,
            $"only {mutations.Done} of {mutations.Sent} messages were valid");
        var (mimi, user) = players[0];
        var found = await mimi.Request(new FindPlayers(Id: user.Id));
        Assert.Equal(user.Id, found.Single().User.Id);
    }
}
