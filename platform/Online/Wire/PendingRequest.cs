namespace Velmora.Online;

/// <summary>
/// A request that is being sent, possibly several times. A change that may have reached the server can't be given up,
/// because its outcome would stay unknown. A request that was given up is never sent.
/// </summary>
sealed class PendingRequest(Envelope envelope, bool isChange)
{
    const int NotSent = 0, Sent = 1, GivenUp = 2;

    /// <summary>
    /// Servers remember completed changes for an hour. If a change were repeated later, it would be carried out twice.
    /// </summary>
    static readonly TimeSpan maxRepeatTime = TimeSpan.FromMinutes(50);

    readonly long startTimestamp = SteadyClock.Instance.GetTimestamp();
    int state = NotSent, sendCount;

    public Envelope Envelope => envelope;
    public bool IsChange => isChange;

    /// <summary>The address of the server to which the request was last sent; null before that.</summary>
    public Uri? Server { get; private set; }

    bool IsTooOldToRepeat => SteadyClock.Instance.GetElapsedTime(startTimestamp) > maxRepeatTime;

    public void MarkSent(Uri server)
    {
        if (IsTooOldToRepeat || Interlocked.CompareExchange(ref state, Sent, NotSent) == GivenUp)
            throw new OperationCanceledException("the request has been given up");
        sendCount++;
        Server = server;
    }

    /// <summary>
    /// Returns whether a response with this code finishes the request. If the rate limit rejects a repeated change, the
    /// outcome of the first attempt is unknown, so the change isn't finished.
    /// </summary>
    public bool IsCompletedBy(int code) =>
        code != CloudError.TryLater && (code != CloudError.RateLimited || !isChange || sendCount < 2);

    public bool TryGiveUp() =>
        !isChange || IsTooOldToRepeat || Interlocked.CompareExchange(ref state, GivenUp, NotSent) != Sent;
}
