namespace Velmora.Client;

/// <summary>The connection to the room service. It stays open when the menu closes, because matches need it.</summary>
public static class UIMain
{
    static readonly PerGame<RoomClient?> client = new();

    public static RoomClient? Client { get => client.Value; set => client.Value = value; }
}
