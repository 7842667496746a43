namespace Velmora.Online;

/// <summary>
/// Sends the requests of a room client one after the other, so that the first write counts first. Besides, it asks regularly what is new.
/// </summary>
/// <param name="deliver">runs a call on the client's own thread</param>
sealed class RoomRequestQueue(Connection connection, RoomClientIdentity client, Action<Action> deliver)
{
    const int MostWrites = 50;

    static readonly TimeSpan idleInterval = TimeSpan.FromSeconds(5), listInterval = TimeSpan.FromSeconds(1);

    readonly SemaphoreSlim pollSignal = new(0);
    readonly Queue<RoomUpdate> writes = [];
    Task last = Task.CompletedTask;
    volatile bool isOver;

    public RoomClientIdentity Guest => client;

    public void Send<T>(IRequest<T> request, Action<T> then, Action<CloudException> refused) => Enqueue(() => SendAndHandle(request, then, refused));

    async Task SendAndHandle<T>(IRequest<T> request, Action<T> then, Action<CloudException> refused)
    {
        try
        {
            var answer = await connection.Request(request).ConfigureAwait(false);
            deliver(() => then(answer));
        }
        catch (CloudException refusal) { deliver(() => refused(refusal)); }
        catch (OperationCanceledException) { }              // the connection has been given up
    }

    void Enqueue(Func<Task> step)
    {
        var before = last;
        last = Task.Run(async () =>
        {
            await before.ConfigureAwait(false);
            await step().ConfigureAwait(false);
        });
    }

    /// <summary>Sends a write. Those that wait for an earlier answer go together.</summary>
    public void Write(string room, RoomUpdate write, Action<RoomUpdate[], CloudException> refused)
    {
        lock (writes)
        {
            writes.Enqueue(write);
            if (writes.Count > 1) return;
        }
        Enqueue(async () =>
        {
            while (TakeWrites() is { Length: > 0 } all)
                await SendAndHandle(new UpdateRoom(client, room, all), _ => { }, refusal => refused(all, refusal)).ConfigureAwait(false);
        });
    }

    RoomUpdate[] TakeWrites()
    {
        lock (writes)
        {
            var all = writes.Take(MostWrites).ToArray();
            for (int i = 0; i < all.Length; i++) writes.Dequeue();
            return all;
        }
    }

    public void StartPolling(Func<HearRooms> question, Action<HearRooms, RoomPollResult> heard, Action<HearRooms, CloudException> refused)
    {
        connection.Reconnected += PollNow;
        Task.Run(async () =>
        {
            while (!isOver)
            {
                await pollSignal.WaitAsync(question().List == null ? idleInterval : listInterval).ConfigureAwait(false);
                while (pollSignal.Wait(0)) { }
                var asked = question();
                if (!isOver) await SendAndHandle(asked, news => heard(asked, news), refusal => refused(asked, refusal)).ConfigureAwait(false);
            }
        });
    }

    /// <summary>Asks now.</summary>
    public void PollNow() => pollSignal.Release();

    /// <summary>Ends it. What still waits is sent.</summary>
    /// <returns>a task that ends when the server has all of it</returns>
    public Task Close()
    {
        isOver = true;
        connection.Reconnected -= PollNow;
        PollNow();
        return last;
    }
}
