using System.Text.Json;

namespace Velmora.Online;

/// <summary>
/// A change for whose answer no player waits: it may lie on his device until there is a line, and set out again with his next
/// game. So servers remember for longer what they have done.
/// </summary>
public interface IPosted<TReply> : IChange<TReply>;

/// <summary>Such a change on its way. Its number makes it one and the same, however often it sets out.</summary>
/// <param name="Account">who has written it</param>
/// <param name="Written">Unix milliseconds</param>
/// <param name="Until">who hasn't got it then doesn't need it any more</param>
/// <param name="Failure">what the player reads if it can't arrive</param>
public sealed record PostedChange(string Account, string Name, Guid Number, JsonElement Body, long Written, long Until, string Failure)
{
    /// <summary>For so long it can lie there, and servers know it for twice as long.</summary>
    public static readonly TimeSpan Longest = TimeSpan.FromDays(1);
}
