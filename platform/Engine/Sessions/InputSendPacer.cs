namespace Velmora.Engine;

/// <summary>
/// Decides when a client sends its input to the relay. New input is sent at once and repeated in the next
/// packets, so that a lost packet delays it by no more than one rendered frame. While the input stays the same,
/// packets only show that the client is connected, because the relay repeats the last input itself.
/// </summary>
public struct InputSendPacer
{
    const int Times = 3;            // packets that contain a new input
    const double Rest = 0.06;       // seconds between packets while the input stays the same

    UInt128 last;
    double silent;
    int left;

    public void Add(UInt128 input)
    {
        if (input != last) SendNow();
        last = input;
    }

    /// <summary>Sends the next packets without delay. Call it when the relay waits for a reply.</summary>
    public void SendNow() => left = Times;

    public void AddTime(double seconds) => silent += seconds;

    /// <summary>Whether to send a packet with this rendered frame.</summary>
    public bool ShouldSend()
    {
        if (left == 0 && silent < Rest) return false;
        left = Math.Max(left - 1, 0);
        silent = 0;
        return true;
    }
}
