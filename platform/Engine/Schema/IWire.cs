namespace Velmora.Engine;

/// <summary>An object that crosses the network. One method both writes and reads it.</summary>
public interface IWire
{
    void Serialize(BitStream stream);
}
