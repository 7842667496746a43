namespace Velmora.Online;

/// <summary>
/// Sends the requests of a room client one after the other, so that they arrive in order. Also polls regularly for
/// changes.
/// </summary>
/// <param name="deliver">runs a callback on the client's own thread</param>
sealed class RoomRequestQueue(Connection connection, RoomClientIdentity client, Action<Action> deliver)
{
    const int MaxUpdatesPerRequest = 50;

    static readonly TimeSpan idleInterval = TimeSpan.FromSeconds(5), listInterval = TimeSpan.FromSeconds(1);

    readonly SemaphoreSlim pollSignal = new(0);
    readonly Queue<RoomUpdate> updates = [];
    Task lastRequest = Task.CompletedTask;
    volatile bool isClosed;

    public RoomClientIdentity Guest => client;

    public void Send<T>(IRequest<T> request, Action<T> onResponse, Action<CloudException> onError) =>
        Enqueue(() => SendAndHandle(request, onResponse, onError));

    async Task SendAndHandle<T>(IRequest<T> request, Action<T> onResponse, Action<CloudException> onError)
    {
        try
        {
            var response = await connection.Request(request).ConfigureAwait(false);
            deliver(() => onResponse(response));
        }
        catch (CloudException exception) { deliver(() => onError(exception)); }
        catch (OperationCanceledException) { }              // the connection was closed
    }

    void Enqueue(Func<Task> sendRequest)
    {
        var previousRequest = lastRequest;
        lastRequest = Task.Run(async () =>
        {
            await previousRequest.ConfigureAwait(false);
            await sendRequest().ConfigureAwait(false);
        });
    }

    /// <summary>Sends an update. Updates that wait for the response to an earlier one are sent together.</summary>
    public void Write(string room, RoomUpdate update, Action<RoomUpdate[], CloudException> onError)
    {
        lock (updates)
        {
            updates.Enqueue(update);
            if (updates.Count > 1) return;          // the request for the first update takes all others with it
        }
        Enqueue(async () =>
        {
            while (TakeUpdates() is { Length: > 0 } batch)
                await SendAndHandle(new UpdateRoom(client, room, batch), _ => { },
                    exception => onError(batch, exception)).ConfigureAwait(false);
        });
    }

    RoomUpdate[] TakeUpdates()
    {
        lock (updates)
        {
            var batch = updates.Take(MaxUpdatesPerRequest).ToArray();
            for (int i = 0; i < batch.Length; i++) updates.Dequeue();
            return batch;
        }
    }

    public void StartPolling(Func<PollRooms> createPoll, Action<PollRooms, RoomPollResult> onResponse,
        Action<PollRooms, CloudException> onError)
    {
        connection.Reconnected += PollNow;
        Task.Run(async () =>
        {
            while (!isClosed)
            {
                var interval = createPoll().List == null ? idleInterval : listInterval;
                await pollSignal.WaitAsync(interval).ConfigureAwait(false);
                while (pollSignal.Wait(0)) { }      // one poll is enough for all signals
                var poll = createPoll();
                if (isClosed) return;
                await SendAndHandle(poll, result => onResponse(poll, result), exception => onError(poll, exception))
                    .ConfigureAwait(false);
            }
        });
    }

    /// <summary>Polls at once.</summary>
    public void PollNow() => pollSignal.Release();

    /// <summary>Stops polling, but sends the requests that are in the queue.</summary>
    /// <returns>a task that completes when the server has received these requests</returns>
    public Task Close()
    {
        isClosed = true;
        connection.Reconnected -= PollNow;
        PollNow();
        return lastRequest;
    }
}
