namespace Velmora.Engine;

/// <summary>
/// Decides when a client sends its input to the relay. New input is sent at once and repeated in the next packets, so a
/// lost packet delays the input by one rendered frame at most. While the input stays the same, the relay repeats it by
/// itself. The client then sends fewer packets, which only show that it is connected.
/// </summary>
public struct InputSendPacer
{
    const int PacketsPerInput = 3;            // packets that contain a new input
    const double IdleInterval = 0.06;         // seconds between packets while the input stays the same

    UInt128 lastInput;
    double secondsSincePacket;
    int packetsToSend;

    public void Add(UInt128 input)
    {
        if (input != lastInput) SendNow();
        lastInput = input;
    }

    /// <summary>Sends the next packets without delay. Call it when the relay waits for a reply.</summary>
    public void SendNow() => packetsToSend = PacketsPerInput;

    public void AddTime(double seconds) => secondsSincePacket += seconds;

    /// <summary>Returns whether to send a packet with this rendered frame, and counts it as sent.</summary>
    public bool TakeTurn()
    {
        if (packetsToSend == 0 && secondsSincePacket < IdleInterval) return false;
        packetsToSend = Math.Max(packetsToSend - 1, 0);
        secondsSincePacket = 0;
        return true;
    }
}
