namespace Velmora.Online;

/// <summary>
/// A request on its way. A change that may have reached the server can't be given up any more: nobody would know what became
/// of it. One that was given up never sets out.
/// </summary>
sealed class Errand(Envelope envelope, bool isChange)
{
    const int AtHome = 0, Out = 1, GivenUp = 2;

    /// <summary>Servers remember for an hour what they have done. Asked again after that, they would do it once more.</summary>
    static readonly TimeSpan longest = TimeSpan.FromMinutes(50);

    readonly long began = SteadyClock.Own.GetTimestamp();
    int state = AtHome, times;

    public Envelope Envelope => envelope;

    bool IsForgotten => SteadyClock.Own.GetElapsedTime(began) > longest;

    public void SetOut()
    {
        if (IsForgotten || Interlocked.CompareExchange(ref state, Out, AtHome) == GivenUp) throw new OperationCanceledException("nobody waits for it any more");
        times++;
    }

    /// <summary>A server without time for a repeat says nothing about what became of the first.</summary>
    public bool IsAnsweredWith(int code) => code != Refused.Later && (code != Refused.TooOften || !isChange || times < 2);

    public bool GiveUp() => !isChange || IsForgotten || Interlocked.CompareExchange(ref state, GivenUp, AtHome) != Out;
}
