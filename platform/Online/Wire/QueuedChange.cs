using System.Text.Json;

namespace Velmora.Online;

/// <summary>
/// A change whose result the player doesn't wait for. It may stay on the device until there is a connection, even until
/// the next start of the game. Servers therefore remember it for longer than other changes.
/// </summary>
public interface IQueuedChange<TReply> : IChange<TReply>;

/// <summary>A change in the device's outbox. It always has the same number, even if it is sent several times.</summary>
/// <param name="Account">The sender's account ID.</param>
/// <param name="Written">Unix milliseconds.</param>
/// <param name="Until">When the change becomes pointless and is dropped; Unix milliseconds.</param>
/// <param name="Failure">The text that the player sees if it can't be delivered.</param>
public sealed record QueuedChange(string Account, string Name, Guid Number, JsonElement Body, long Written, long Until,
    string Failure)
{
    /// <summary>How long a change may stay in the outbox. Servers remember it for twice as long.</summary>
    public static readonly TimeSpan MaxAge = TimeSpan.FromDays(1);

    /// <summary>
    /// When the change was written, by the device's clock in Unix milliseconds; 0 if an earlier version wrote it.
    /// </summary>
    public long DeviceTime { get; init; }
}
