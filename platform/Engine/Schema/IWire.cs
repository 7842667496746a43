namespace Velmora.Engine;

/// <summary>A record, command or configuration that crosses the network: one method writes and reads it.</summary>
public interface IWire
{
    void Serialize(BitStream stream);
}
