namespace Velmora.Tools.Sound;

/// <summary>Measures loudness like <see cref="Loudness"/>, frame by frame while the sound plays.</summary>
sealed class Meter
{
    readonly (Biquad Shelf, Biquad Low)[] filters = [Loudness.WeightingFilters, Loudness.WeightingFilters];
    readonly List<double> sums = [0];

    /// <param name="sound">samples of the left and right channel in turn</param>
    public void Add(float[] sound)
    {
        double sum = 0;
        for (int i = 0; i < sound.Length; i++)
        {
            ref var filter = ref filters[i % 2];
            double filtered = filter.Low.Next(filter.Shelf.Next(sound[i]));
            sum += filtered * filtered;
        }
        sums.Add(sums[^1] + sum / (sound.Length / 2));
    }

    /// <summary>Returns the average power of some frames.</summary>
    public double Power(int firstFrame, int count) => (sums[firstFrame + count] - sums[firstFrame]) / count;

    /// <summary>Returns the median loudness of all periods of this length in which anything can be heard.</summary>
    public double GetMedianLoudness(int count)
    {
        var moments = Enumerable.Range(0, Math.Max(0, sums.Count - count)).Select(from => Power(from, count));
        double[] audible = [.. moments.Where(static power => power > 1e-7).Order()];
        return audible.Length == 0 ? -99 : 10 * Math.Log10(audible[audible.Length / 2]) - .691;
    }
}
