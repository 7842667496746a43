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
    readonly Queue<RoomUpdate> writes = [];
    Task lastRequest = Task.CompletedTask;
    volatile bool isOver;

    public RoomClientIdentity Guest => client;

    public void Send<T>(IRequest<T> request, Action<T> then, Action<CloudException> refused) =>
        Enqueue(() => SendAndHandle(request, then, refused));

    async Task SendAndHandle<T>(IRequest<T> request, Action<T> then, Action<CloudException> refused)
    {
        try
        {
            var answer = await connection.Request(request).ConfigureAwait(false);
            deliver(() => then(answer));
        }
        catch (CloudException exception) { deliver(() => refused(exception)); }
        catch (OperationCanceledException) { }              // the connection was closed
    }

    void Enqueue(Func<Task> step)
    {
        var before = lastRequest;
        lastRequest = Task.Run(async () =>
        {
            await before.ConfigureAwait(false);
            await step().ConfigureAwait(false);
        });
    }

    /// <summary>Sends an update. Updates that wait for the response to an earlier one are sent together.</summary>
    public void Write(string room, RoomUpdate write, Action<RoomUpdate[], CloudException> refused)
    {
        lock (writes)
        {
            writes.Enqueue(write);
            if (writes.Count > 1) return;
        }
        Enqueue(async () =>
        {
            while (RemoveWrites() is { Length: > 0 } all)
                await SendAndHandle(new UpdateRoom(client, room, all), _ => { },
                    exception => refused(all, exception)).ConfigureAwait(false);
        });
    }

    RoomUpdate[] RemoveWrites()
    {
        lock (writes)
        {
            var all = writes.Take(MaxUpdatesPerRequest).ToArray();
            for (int i = 0; i < all.Length; i++) writes.Dequeue();
            return all;
        }
    }

    public void StartPolling(Func<PollRooms> createPoll, Action<PollRooms, RoomPollResult> then,
        Action<PollRooms, CloudException> refused)
    {
        connection.Reconnected += PollNow;
        Task.Run(async () =>
        {
            while (!isOver)
            {
                var interval = createPoll().List == null ? idleInterval : listInterval;
                await pollSignal.WaitAsync(interval).ConfigureAwait(false);
                while (pollSignal.Wait(0)) { }
                var poll = createPoll();
                if (isOver) return;
                await SendAndHandle(poll, result => then(poll, result), exception => refused(poll, exception))
                    .ConfigureAwait(false);
            }
        });
    }

    /// <summary>Polls at once.</summary>
    public void PollNow() => pollSignal.Release();

    /// <summary>Stops polling. Requests in the queue are still sent.</summary>
    /// <returns>a task that completes when the server has received these requests</returns>
    public Task Close()
    {
        isOver = true;
        connection.Reconnected -= PollNow;
        PollNow();
        return lastRequest;
    }
}
