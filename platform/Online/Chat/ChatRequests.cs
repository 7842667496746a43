namespace Velmora.Online;

/// <summary>Where messages go: a room open to all, or two players.</summary>
public sealed record Conversation(string Id, string Name, bool IsTransient);

/// <param name="Number">Counts a conversation's messages from 1 on, without a gap.</param>
/// <param name="Time">Unix milliseconds.</param>
/// <param name="Writer">Who it is: nobody who hears it has to ask.</param>
public sealed record ChatMessage(Conversation Conversation, long Number, string From, long Time, string Text, User? Writer = null)
{
    /// <summary>Characters that a game lets its player type.</summary>
    public const int Longest = 200;
}

/// <summary>How far a conversation has come, and how far the player has read it.</summary>
public sealed record ConversationState(Conversation Conversation, long Last, long Read);

/// <summary>From now on the player hears of messages, until he has signed out on his last device. Tells of his private conversations.</summary>
public sealed record OpenChat : IRequest<ConversationState[]>;

public sealed record FindRooms([Most(100)] string Name) : IRequest<Conversation[]>;

/// <summary>A room open to all. There is one of each name.</summary>
public sealed record MakeRoom([Most(100)] string Name) : IChange<Conversation>;

/// <summary>The conversation with another player; there is one of each pair.</summary>
public sealed record MakeConversation([Most(Most.Id)] string With) : IChange<Conversation>;

/// <summary>Hears a room's messages from now on. The answer is the number of its last one.</summary>
public sealed record JoinRoom([Most(Most.Id)] string Conversation) : IRequest<long>;

public sealed record SendMessage([Most(Most.Id)] string Conversation, [Most(ChatMessage.Longest)] string Text) : IChange<ChatMessage>;

/// <summary>The same for who needn't know the conversation yet.</summary>
/// <param name="To">a player's id, or the name of a room</param>
public sealed record WriteTo([Most(Most.Id)] string To, bool IsRoom, [Most(ChatMessage.Longest)] string Text) : IPosted<ChatMessage>;

/// <summary>The newest messages below a number, or the first ones above another; the oldest first.</summary>
public sealed record ListMessages([Most(Most.Id)] string Conversation, [Most(1_000_000)] int Limit,
    [Most(Most.Any)] long? Before = null, [Most(Most.Any)] long? After = null) : IRequest<ChatMessage[]>;

/// <param name="Number">of the last message that he has seen; null: all there are</param>
public sealed record MarkRead([Most(Most.Id)] string Conversation, [Most(Most.Any)] long? Number = null) : IChange<bool>;

/// <summary>A message has come.</summary>
public sealed record MessageNotice(ChatMessage Message);
