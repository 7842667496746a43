namespace Velmora.Engine;

/// <summary>An object that is sent over the network, such as a command of a player.</summary>
public interface INetworkMessage
{
    /// <summary>Writes all fields to the stream, or reads them from it, depending on the stream's mode.</summary>
    void Serialize(BitStream stream);
}
