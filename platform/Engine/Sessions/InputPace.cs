namespace Velmora.Engine;

/// <summary>
/// When a client speaks to its relay. What is new goes out at once and stands in the next packets too, so that a lost one costs no
/// more than a picture. Otherwise the relay goes on with the last input by itself, and only has to hear that somebody is there.
/// </summary>
public struct InputPace
{
    const int Times = 3;
    const double Rest = 0.06;       // seconds

    UInt128 last;
    double silent;
    int left;

    public void Add(UInt128 input)
    {
        if (input != last) Hurry();
        last = input;
    }

    /// <summary>The relay waits for an answer.</summary>
    public void Hurry() => left = Times;

    public void Wait(double seconds) => silent += seconds;

    /// <summary>Whether a packet goes out with this picture.</summary>
    public bool Take()
    {
        if (left == 0 && silent < Rest) return false;
        (left, silent) = (Math.Max(left - 1, 0), 0);
        return true;
    }
}
