namespace Velmora.Server;

/// <summary>
/// What a room answers, and how much it had to store and tell for that. Whoever has asked pays for it, whatever he has asked, and also when he is
/// refused.
/// </summary>
/// <param name="Moved">bytes: all of the room, for each word in it</param>
[GenerateSerializer, Immutable]
readonly record struct RoomAnswer<T>(T? Result, Refusal? Refused, int Moved)
{
    public T Pay()
    {
        Asker.Move(Moved);
        return Refused is { } why ? throw new CloudException(why.Code, why.Message) : Result!;
    }
}
