namespace Velmora.Online;

/// <summary>A public room, or the private conversation of two players.</summary>
/// <param name="IsTransient">True for rooms: players receive only messages that are sent after they join.</param>
public sealed record Conversation(string Id, string Name, bool IsTransient);

/// <param name="Number">Counts the conversation's messages from 1, without gaps.</param>
/// <param name="Time">Unix milliseconds.</param>
/// <param name="Sender">The sender's profile, so that clients needn't request it.</param>
public sealed record ChatMessage(Conversation Conversation, long Number, string From, long Time, string Text,
    User? Sender = null)
{
    /// <summary>Maximum characters of a message.</summary>
    public const int MaxLength = 200;
}

/// <summary>The numbers of a conversation's last message and of the last message that the player has read.</summary>
public sealed record ConversationState(Conversation Conversation, long LastNumber, long LastReadNumber);

/// <summary>
/// A request for the player's private conversations. From then on, the server also sends new messages to all devices of
/// the player, until the player has signed out on every device.
/// </summary>
public sealed record OpenChat : IRequest<ConversationState[]>;

public sealed record FindChatRooms([MaxSize(100)] string Name) : IRequest<Conversation[]>;

/// <summary>A request for the public room of this name, which is created if necessary.</summary>
public sealed record CreateChatRoom([MaxSize(100)] string Name) : IChange<Conversation>;

/// <summary>
/// A request for the conversation with another player, which is created if necessary. Each pair of players has one.
/// </summary>
public sealed record CreateConversation([MaxSize(MaxSize.Id)] string Player) : IChange<Conversation>;

/// <summary>
/// A request for all later messages of a room. The response is the number of the last message so far.
/// </summary>
public sealed record JoinChatRoom([MaxSize(MaxSize.Id)] string Conversation) : IRequest<long>;

public sealed record SendMessage([MaxSize(MaxSize.Id)] string Conversation,
    [MaxSize(ChatMessage.MaxLength)] string Text) : IChange<ChatMessage>;

/// <summary>A message to a conversation whose ID the client doesn't know yet.</summary>
/// <param name="To">A player's account ID, or a room's name.</param>
public sealed record WriteTo([MaxSize(MaxSize.Id)] string To, bool IsRoom, [MaxSize(ChatMessage.MaxLength)] string Text)
    : IQueuedChange<ChatMessage>;

/// <summary>
/// A request for the last messages before a number, or for the first messages after a number. The response begins with
/// the oldest message.
/// </summary>
public sealed record ListMessages([MaxSize(MaxSize.Id)] string Conversation, [MaxSize(1_000_000)] int Limit,
    [MaxSize(MaxSize.Unlimited)] long? Before = null, [MaxSize(MaxSize.Unlimited)] long? After = null)
    : IRequest<ChatMessage[]>;

/// <param name="Number">The last message that the player has seen, or null if they have seen all.</param>
public sealed record MarkRead([MaxSize(MaxSize.Id)] string Conversation,
    [MaxSize(MaxSize.Unlimited)] long? Number = null) : IChange<bool>;

/// <summary>Prevents a player from writing in the chat for a while. Only moderators can do that.</summary>
public sealed record MutePlayer([MaxSize(MaxSize.Id)] string Player) : IChange<bool>;

public sealed record MessageNotification(ChatMessage Message) : INotification;
