using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>
/// Decides how long a search waits for players before bots take the empty seats. The numbers come from a data file.
/// Missing or invalid numbers never stop a search.
/// </summary>
sealed class QuickStart(QuickMatchConfig? config, Random random)
{
    /// <summary>The entry of <see cref="QuickMatchTimeItem.changeTime"/> for three friends.</summary>
    const int GroupOfThreeEntry = 4;

    const int DefaultSeconds = 60, MaxRemembered = 100_000;

    /// <summary>
    /// The kind of wait before each player's last match with bots, and how many in a row were of that kind.
    /// </summary>
    readonly ConcurrentDictionary<string, (int Mode, int Repetitions)> lastWaits = [];

    public int DrawModeFor(string player, Searcher searcher, int searcherCount) =>
        DrawMode(searcher.Played, searcher.Rank, searcherCount, lastWaits.GetValueOrDefault(player).Repetitions);

    public void RecordStart(string player, int mode)
    {
        if (lastWaits.Count > MaxRemembered) lastWaits.Clear();
        // Without an earlier match with bots, the last wait counts as a quick one (0).
        var lastWait = lastWaits.GetValueOrDefault(player);
        int repetitions = lastWait.Mode == mode ? lastWait.Repetitions + 1 : 0;
        lastWaits[player] = (mode, repetitions);
    }

    /// <summary>
    /// Draws the kind of wait: 0 is quick, 1 normal and 2 long. Without a configuration it is -1,
    /// and there is no quick start.
    /// </summary>
    public int DrawMode(int played, int rank, int searcherCount, int repetitions)
    {
        if (config == null) return -1;
        foreach (var row in config.probability.Where(r => played < r.maxMatchCount || rank < r.maxLevel))
        {
            int[] weights = [.. row.initProbability.Where(p => searcherCount < p.maxPlayerCount)
                .SelectMany(p => p.probability)
                .Select((weight, i) => Math.Max(0, weight + row.changesPerGame.ElementAtOrDefault(i) * repetitions))];
            int sum = weights.Sum();
            if (sum <= 0) continue;
            int number = random.Next(sum);
            int index = 0;
            while (number >= weights[index])
            {
                number -= weights[index];
                index++;
            }
            return index;
        }
        return 0;
    }

    /// <summary>Draws the seconds to wait with this many players in the room. Each call draws again.</summary>
    public int DrawWaitSeconds(int mode, int played, int rank, int players, bool isTrio)
    {
        var times = mode switch
        {
            0 => config?.time.quickModeTime,
            1 => config?.time.normalModeTime,
            2 => config?.time.liveModeTime,
            _ => null
        };
        if (times?.Find(t => played < t.maxMatchCount || rank < t.maxLevel) is not { } item) return DefaultSeconds;
        int wait = item.minTime < item.maxTime ? random.Next(item.minTime, item.maxTime) : item.minTime;
        return wait + item.changeTime.ElementAtOrDefault(isTrio ? GroupOfThreeEntry : players - 1);
    }
}
