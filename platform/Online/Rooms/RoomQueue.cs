namespace Velmora.Online;

/// <summary>
/// Sends the requests of a room client one after the other, so that the first write counts first. Besides, it asks regularly what is new.
/// </summary>
/// <param name="deliver">runs a call on the client's own thread</param>
sealed class RoomQueue(Connection connection, RoomGuest guest, Action<Action> deliver)
{
    const int MostWrites = 50;

    static readonly TimeSpan seldom = TimeSpan.FromSeconds(5), often = TimeSpan.FromSeconds(1);

    readonly SemaphoreSlim wanted = new(0);
    readonly Queue<RoomWrite> writes = [];
    Task last = Task.CompletedTask;
    volatile bool isOver;

    public RoomGuest Guest => guest;

    public void Ask<T>(IRequest<T> request, Action<T> then, Action<CloudException> refused) => Next(() => Answer(request, then, refused));

    async Task Answer<T>(IRequest<T> request, Action<T> then, Action<CloudException> refused)
    {
        try
        {
            var answer = await connection.Ask(request).ConfigureAwait(false);
            deliver(() => then(answer));
        }
        catch (CloudException refusal) { deliver(() => refused(refusal)); }
        catch (OperationCanceledException) { }              // the connection has been given up
    }

    void Next(Func<Task> step)
    {
        var before = last;
        last = Task.Run(async () =>
        {
            await before.ConfigureAwait(false);
            await step().ConfigureAwait(false);
        });
    }

    /// <summary>Sends a write. Those that wait for an earlier answer go together.</summary>
    public void Write(string room, RoomWrite write, Action<RoomWrite[], CloudException> refused)
    {
        lock (writes)
        {
            writes.Enqueue(write);
            if (writes.Count > 1) return;
        }
        Next(async () =>
        {
            while (Take() is { Length: > 0 } all)
                await Answer(new WriteRoom(guest, room, all), _ => { }, refusal => refused(all, refusal)).ConfigureAwait(false);
        });
    }

    RoomWrite[] Take()
    {
        lock (writes)
        {
            var all = writes.Take(MostWrites).ToArray();
            for (int i = 0; i < all.Length; i++) writes.Dequeue();
            return all;
        }
    }

    public void Listen(Func<HearRooms> question, Action<HearRooms, RoomNews> heard, Action<HearRooms, CloudException> refused)
    {
        connection.Resumed += Hurry;
        Task.Run(async () =>
        {
            while (!isOver)
            {
                await wanted.WaitAsync(question().List == null ? seldom : often).ConfigureAwait(false);
                while (wanted.Wait(0)) { }
                var asked = question();
                if (!isOver) await Answer(asked, news => heard(asked, news), refusal => refused(asked, refusal)).ConfigureAwait(false);
            }
        });
    }

    /// <summary>Asks now.</summary>
    public void Hurry() => wanted.Release();

    /// <summary>Ends it. What still waits is sent.</summary>
    /// <returns>a task that ends when the server has all of it</returns>
    public Task Close()
    {
        isOver = true;
        connection.Resumed -= Hurry;
        Hurry();
        return last;
    }
}
