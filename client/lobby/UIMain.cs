namespace Velmora.Client;

/// <summary>The one connection to the room service. It outlives the menu: a match needs it, too.</summary>
public static class UIMain
{
    static readonly PerGame<RoomClient?> client = new();

    public static RoomClient? Client { get => client.Value; set => client.Value = value; }
}
