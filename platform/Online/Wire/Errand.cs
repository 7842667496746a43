namespace Velmora.Online;

/// <summary>
/// A request on its way. A change that may have reached the server can't be given up any more: nobody would know what became
/// of it. One that was given up never sets out.
/// </summary>
sealed class Errand(Envelope envelope, bool isChange)
{
    const int AtHome = 0, Out = 1, GivenUp = 2;

    int state = AtHome;

    public Envelope Envelope => envelope;

    public void SetOut()
    {
        if (Interlocked.CompareExchange(ref state, Out, AtHome) == GivenUp) throw new OperationCanceledException("nobody waits for it any more");
    }

    public bool GiveUp() => !isChange || Interlocked.CompareExchange(ref state, GivenUp, AtHome) != Out;
}
