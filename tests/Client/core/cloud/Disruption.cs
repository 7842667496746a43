using System.Text.RegularExpressions;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// A disruption of some requests of a <see cref="TestDevice"/> on their way: those whose name or fields
/// match a pattern. The test fails if there were none.
/// <code>
/// var slow = device.Disruption = Disruption.Delay(nameof(BuyItem));
/// device.Tap("buy");
/// await slow.End();
/// </code>
/// </summary>
/// <param name="pattern">a regular expression; "" matches all requests</param>
/// <param name="times">how many of these requests it affects</param>
sealed class Disruption(string pattern, int times = int.MaxValue)
{
    int left = times, count;

    /// <summary>Runs before the request is sent. If it throws, the request is lost.</summary>
    public Func<Envelope, Task>? BeforeRequest { get; init; }

    /// <summary>Runs before the response arrives. If it throws, the response is lost.</summary>
    public Func<Envelope, Task>? BeforeResponse { get; init; }

    /// <summary>The number of requests that it has affected.</summary>
    public int Count => Volatile.Read(ref count);

    /// <summary>Requests fail because there is no response.</summary>
    public static Disruption Lose(string pattern, int times = 1) => Refuse(pattern, CloudError.NoResponse, times);

    public static Disruption Refuse(string pattern, int code, int times = int.MaxValue) =>
        new(pattern, times) { BeforeRequest = _ => throw new CloudException(code, "the test refuses it") };

    /// <summary>The server receives the first request, but its response is lost. The connection repeats it.</summary>
    public static Disruption LoseResponse(string pattern) =>
        new(pattern, 1) { BeforeResponse = static _ => throw new IOException("the response is lost") };

    /// <summary>Requests aren't sent before <see cref="End"/> is called.</summary>
    public static Disruption Delay(string pattern)
    {
        var end = new TaskCompletionSource();
        return new(pattern) { BeforeRequest = _ => end.Task, Ended = end.SetResult };
    }

    /// <summary>
    /// Responses don't arrive before <see cref="End"/> is called. Unlike a request they may take any time, because the
    /// client doesn't give up changes that it has sent.
    /// </summary>
    public static Disruption DelayResponse(string pattern, int times = int.MaxValue)
    {
        var end = new TaskCompletionSource();
        return new(pattern, times) { BeforeResponse = _ => end.Task, Ended = end.SetResult };
    }

    Action Ended { get; init; } = static () => { };

    /// <summary>The device whose requests it affects; null before that.</summary>
    public TestDevice? Device { get; set; }

    /// <summary>Waits until a request is affected.</summary>
    public Task Begin() => Device!.Until(() => Count > 0, $"the client sends a request with \"{pattern}\"");

    /// <summary>Lets all requests continue, after it has affected one.</summary>
    public async Task End()
    {
        await Begin();
        Ended();
    }

    public async Task<Response> Apply(Envelope request, Func<Task<Response>> send)
    {
        bool isAffected = Regex.IsMatch(request.Name + request.Body.GetRawText(), pattern)
            && Interlocked.Decrement(ref left) >= 0;
        if (!isAffected) return await send();
        if (BeforeRequest != null)
        {
            Interlocked.Increment(ref count);
            await BeforeRequest(request);
        }
        var response = await send();
        if (BeforeResponse != null)
        {
            Interlocked.Increment(ref count);
            await BeforeResponse(request);
        }
        return response;
    }

    public void CheckThatItHappened() =>
        Assert.True(Count > 0, $"The test disrupts requests with \"{pattern}\", but the client has sent none.");
}
