namespace Velmora.Client.Core;

/// <summary>
/// A list of the player's that the server keeps: read once, and then told what is new. That is never asked for, or others could use up
/// what he may ask. What is told while the list is read holds: the answer may be older.
/// </summary>
/// <param name="all">as the game has it</param>
/// <param name="changed">runs whenever it has changed</param>
sealed class Followed<T>(Func<T, string> id, Func<List<T>> all, Action? changed = null) where T : class
{
    readonly List<(string Id, T? Now)> news = [];
    int asked, answered, reading;

    /// <returns>whether the answer counts: it has come, and no newer one was here first</returns>
    public async Task<bool> Read(Func<Task<T[]?>> question)
    {
        int number = ++asked;
        reading++;
        try
        {
            if (await question() is not { } now || number < answered) return false;
            answered = number;
            all().Clear();
            all().AddRange(now);
            foreach (var (which, what) in news) Put(which, what);
            changed?.Invoke();
            return true;
        }
        finally
        {
            if (--reading == 0) news.Clear();
        }
    }

    /// <param name="now">null: it isn't there any more</param>
    public void Hear(string which, T? now)
    {
        if (reading > 0) news.Add((which, now));
        Put(which, now);
        changed?.Invoke();
    }

    void Put(string which, T? now)
    {
        int at = all().FindIndex(one => id(one) == which);
        if (at >= 0 && now != null) all()[at] = now;
        else if (at >= 0) all().RemoveAt(at);
        else if (now != null) all().Add(now);
    }
}
