namespace Velmora.Client;

/// <summary>The connection to the room service. It outlives the menu, because a match needs it, too.</summary>
public static class UIMain
{
    static readonly PerGame<RoomClient?> client = new();

    public static RoomClient? Client { get => client.Value; set => client.Value = value; }
}
