using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// A new season writes over the old one with all that was paid for, so it is only taken when it has begun: devices' clocks
/// may run months ahead.
/// </summary>
sealed class Seasons(TimeProvider clock)
{
    public Task Check(Work work, string owner, Dictionary<string, JsonElement> before, Dictionary<string, JsonElement> after)
    {
        if (!after.TryGetValue("seasonStartTime", out var start) || before.TryGetValue("seasonStartTime", out var old) && JsonElement.DeepEquals(start, old)) return Task.CompletedTask;
        DateTime begins;
        try { begins = CloudJson.Read<DateTime>(start); }
        catch (JsonException) { throw new CloudException(Refused.BadRequest, "seasonStartTime is no time"); }
        return begins <= clock.GetUtcNow().UtcDateTime ? Task.CompletedTask : throw new CloudException(Refused.Forbidden, "this season hasn't begun yet");
    }
}
