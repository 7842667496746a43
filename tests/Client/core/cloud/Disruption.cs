using System.Text.RegularExpressions;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// Loses, delays or refuses requests of a <see cref="TestDevice"/>. It affects requests whose name or fields match a
/// pattern. The test fails if no request matches.
/// <code>
/// var delay = device.Disruption = Disruption.Delay(nameof(BuyItem));
/// device.Tap("buy");
/// await delay.End();
/// </code>
/// </summary>
/// <param name="pattern">a regular expression; "" matches all requests</param>
/// <param name="times">the maximum number of requests to affect</param>
sealed class Disruption(string pattern, int times = int.MaxValue)
{
    int remainingCount = times, count;

    /// <summary>Runs before the request is sent. If it throws, the request is lost.</summary>
    public Func<Envelope, Task>? BeforeRequest { get; init; }

    /// <summary>Runs before the response arrives. If it throws, the response is lost.</summary>
    public Func<Envelope, Task>? BeforeResponse { get; init; }

    /// <summary>The number of requests that have been affected.</summary>
    public int Count => Volatile.Read(ref count);

    /// <summary>Lets requests fail as if the server didn't respond.</summary>
    public static Disruption Lose(string pattern, int times = 1) => Refuse(pattern, CloudError.NoResponse, times);

    public static Disruption Refuse(string pattern, int code, int times = int.MaxValue) =>
        new(pattern, times) { BeforeRequest = _ => throw new CloudException(code, "refused by the test") };

    /// <summary>
    /// Lets the server respond with an error instead of handling the request. The connection repeats the request if the
    /// error is temporary.
    /// </summary>
    public static Disruption Fail(string pattern, int code) => new(pattern) { errorCode = code };

    int? errorCode;

    /// <summary>
    /// Delivers the first request to the server, but loses the response. The connection then repeats the request.
    /// </summary>
    public static Disruption LoseResponse(string pattern) =>
        new(pattern, 1) { BeforeResponse = static _ => throw new IOException("the response is lost") };

    /// <summary>Holds requests back until <see cref="End"/> is called.</summary>
    public static Disruption Delay(string pattern)
    {
        var release = new TaskCompletionSource();
        return new(pattern) { BeforeRequest = _ => release.Task, Release = release.SetResult };
    }

    /// <summary>
    /// Holds responses back until <see cref="End"/> is called. The test may wait as long as it needs, because the
    /// client never gives up a change that it has sent.
    /// </summary>
    public static Disruption DelayResponse(string pattern, int times = int.MaxValue)
    {
        var release = new TaskCompletionSource();
        return new(pattern, times) { BeforeResponse = _ => release.Task, Release = release.SetResult };
    }

    Action Release { get; init; } = static () => { };

    /// <summary>The device whose requests are affected; null until the disruption is assigned to a device.</summary>
    public TestDevice? Device { get; set; }

    /// <summary>Waits until a request is affected.</summary>
    public Task WaitForRequest() => Device!.Until(() => Count > 0, $"the client sends a request with \"{pattern}\"");

    /// <summary>Waits until a request is affected, then lets all requests continue.</summary>
    public async Task End()
    {
        await WaitForRequest();
        Release();
    }

    public async Task<Response> Apply(Envelope request, Func<Task<Response>> send)
    {
        bool isAffected = Regex.IsMatch(request.Name + request.Body.GetRawText(), pattern)
            && Interlocked.Decrement(ref remainingCount) >= 0;
        if (!isAffected) return await send();
        if (errorCode is { } code)
        {
            Interlocked.Increment(ref count);
            return new(CloudJson.Write<object?>(null), code, "refused by the test");
        }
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

    public void AssertRequestsAffected() =>
        Assert.True(Count > 0, $"The test disrupts requests with \"{pattern}\", but the client has sent none.");
}
