namespace Velmora.Server.Tests;

/// <summary>A bad connection, on which requests and responses get lost and some arrive twice.</summary>
static class UnreliableNetwork
{
    /// <param name="number">The number of the request.</param>
    /// <param name="oneIn">One of this many requests has a problem.</param>
    public static async Task<Response> Send(int number, int oneIn, Func<Task<Response>> send)
    {
        if (number % oneIn != 0) return await send();
        switch (number / oneIn % 3)
        {
            case 0: throw new IOException("the request is lost");
            case 1:
                await send();
                throw new IOException("the response is lost");
            default:
                var responses = await Task.WhenAll(send(), send());
                return responses[1];
        }
    }
}
