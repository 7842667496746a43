namespace Velmora.Server;

/// <summary>
/// A room's response, with the number of bytes that the room had to store and send for the request. They count towards
/// the caller's quota, even if the request was rejected.
/// </summary>
/// <param name="CharactersMoved">
/// bytes; even a short message counts for the whole room, because all of it is stored
/// </param>
[GenerateSerializer, Immutable]
readonly record struct RoomResponse<T>(T? Result, CloudExceptionSurrogate? Error, int CharactersMoved)
{
    public T Unwrap()
    {
        CallerContext.AddMovedCharacters(CharactersMoved);
        return Error is { } error ? throw new CloudException(error.Code, error.Message) : Result!;
    }
}
