/*
 * Orders unit lists in place with a recursive quicksort, so that callers can take the first entry
 * as the best target. The public methods differ only in the key they pass on, and the keys are
 * measured from the frame during the sort. A list with fewer than two units stays as it is.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Sorts units by a key, smallest first. Don't change the algorithm: the order of units with equal keys depends on it.
/// </summary>
public static class SortUtilsExtensions
{
    enum Key { HealthPercent, HealthValue, Distance }

    public static void HealthPercentSort(this List<EntityRef> units, Frame frame, in FpVec2 origin) =>
        Sort(frame, units, Key.HealthPercent, origin, 0, units.Count - 1);

    public static void HealthValueSort(this List<EntityRef> units, Frame frame, in FpVec2 origin) =>
        Sort(frame, units, Key.HealthValue, origin, 0, units.Count - 1);

    public static void DistanceSort(this List<EntityRef> units, Frame frame, in FpVec2 origin) =>
        Sort(frame, units, Key.Distance, origin, 0, units.Count - 1);

    static void Sort(Frame frame, List<EntityRef> units, Key key, in FpVec2 origin, int low, int high)
    {
        if (low >= high) return;
        Fp pivot = Measure(frame, units[high], key, origin);
        // Entries from low to i - 1 belong before the pivot. Keys 5, 2, 3 have pivot 3: 2 swaps
        // with 5, then 3 swaps with 5, which gives 2, 3, 5.
        int i = low;
        for (int j = low; j < high; j++)
        {
            Fp value = Measure(frame, units[j], key, origin);
            // Of two units with equal health, the nearer one comes first. units[high] is still the
            // pivot here, because swaps in the loop stay below high.
            bool isBeforePivot = value < pivot
                || value == pivot && key != Key.Distance && IsNearer(frame, units[j], units[high], origin);
            if (!isBeforePivot) continue;
            Swap(units, i, j);
            i++;
        }
        Swap(units, i, high);
        Sort(frame, units, key, origin, low, i - 1);
        Sort(frame, units, key, origin, i + 1, high);
    }

    static Fp Measure(Frame frame, EntityRef unit, Key key, in FpVec2 origin)
    {
        if (key == Key.Distance) return FpVec2.Distance(frame.Get<Transform2D>(unit).Position, origin);
        ref var health = ref frame.Get<CharacterData>(unit).BaseStats.Health;
        return key == Key.HealthValue ? health.Value : Fp.SafeDiv(health.Value, health.MaxValue);
    }

    static bool IsNearer(Frame frame, EntityRef a, EntityRef b, in FpVec2 origin) =>
        Measure(frame, a, Key.Distance, origin) < Measure(frame, b, Key.Distance, origin);

    static void Swap(List<EntityRef> units, int a, int b) => (units[a], units[b]) = (units[b], units[a]);
}
