namespace Velmora.Server;

/// <summary>
/// A room's response, with the number of bytes that it had to store and send for the request. They
/// count towards the caller's quota, even if the request was refused.
/// </summary>
/// <param name="Moved">bytes; even a short message counts for the whole room, because all of it is stored</param>
[GenerateSerializer, Immutable]
readonly record struct RoomAnswer<T>(T? Result, Refusal? Refused, int Moved)
{
    public T Pay()
    {
        Asker.Move(Moved);
        return Refused is { } why ? throw new CloudException(why.Code, why.Message) : Result!;
    }
}
