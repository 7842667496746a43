namespace Velmora.Server.Tests;

/// <summary>Steps that many tests take over the connections of their players.</summary>
static class TestConnections
{
    /// <summary>Sends a request that the server must refuse with this error code.</summary>
    public static async Task AssertRefused<T>(this Connection connection, int code, IRequest<T> request)
    {
        var exception = await Assert.ThrowsAsync<CloudException>(() => connection.Request(request));
        Assert.Equal(code, exception.Code);
    }

    /// <summary>Sends a friend request to another player, who accepts it.</summary>
    public static async Task Befriend(this Connection connection, Connection other)
    {
        await connection.Request(new AskFriendship(other.SignedIn!.User.Id));
        var requests = await other.Request(new ListFriendRequests(0, 1));
        await other.Request(new AnswerFriendRequest(requests.Single().Id, FriendAnswer.Accept));
    }
}
