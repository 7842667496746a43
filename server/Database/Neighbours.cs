using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>
/// The other machines that share the database, by the signs of life that each gives. One that hangs gives none, though its
/// connections stand.
/// </summary>
/// <param name="clock">in milliseconds</param>
sealed class Neighbours(string own, Action<string> meet, Action<string> lose, Func<long> clock)
{
    /// <summary>Milliseconds of silence after which a machine may be gone, and is.</summary>
    const long InDoubt = 900, Lost = 4000;

    public static readonly TimeSpan Beat = TimeSpan.FromMilliseconds(400);

    readonly ConcurrentDictionary<string, long> heard = [];
    long since, said, looked;

    long Now => clock();

    /// <summary>From now on signs are heard. After a break everybody has the same time to give one.</summary>
    public void Begin()
    {
        since = looked = Now;
        said = 0;
    }

    public void Hear(string machine)
    {
        if (machine == own) return;
        bool isNew = !heard.ContainsKey(machine);
        heard[machine] = Now;
        if (isNew) meet(machine);
    }

    /// <summary>Also the moment to look who has fallen silent.</summary>
    public bool IsSignDue()
    {
        if (Now - looked > Lost / 2) since = Now;       // this machine has stood still itself, and heard nobody
        looked = Now;
        if (Now - said < Beat.TotalMilliseconds) return false;
        said = Now;
        foreach (var (machine, _) in heard)
            if (Silence(machine) > Lost && heard.TryRemove(machine, out _)) lose(machine);
        return true;
    }

    long Silence(string machine) => Now - Math.Max(heard.GetValueOrDefault(machine), since);

    /// <summary>Null: nobody can say yet.</summary>
    public bool? IsThere(string machine) => machine == own ? true : Now - looked > InDoubt ? null : Silence(machine) switch
    {
        > Lost => false,
        > InDoubt => null,
        _ => heard.ContainsKey(machine) ? true : null
    };
}
