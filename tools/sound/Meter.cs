namespace Velmora.Tools.Sound;

/// <summary>Measures as <see cref="Loudness"/> does, picture by picture while the sound goes on.</summary>
sealed class Meter
{
    readonly (Biquad Shelf, Biquad Low)[] ears = [Loudness.Ear, Loudness.Ear];
    readonly List<double> sums = [0];

    /// <param name="sound">left and right by turns</param>
    public void Add(float[] sound)
    {
        double sum = 0;
        for (int i = 0; i < sound.Length; i++)
        {
            ref var ear = ref ears[i % 2];
            double heard = ear.Low.Next(ear.Shelf.Next(sound[i]));
            sum += heard * heard;
        }
        sums.Add(sums[^1] + sum / (sound.Length / 2));
    }

    /// <summary>Of so many pictures from this one on.</summary>
    public double Power(int from, int count) => (sums[from + count] - sums[from]) / count;

    /// <summary>The middle one of all moments of that length in which anything is heard.</summary>
    public double Usual(int count)
    {
        var moments = Enumerable.Range(0, Math.Max(0, sums.Count - count)).Select(from => Power(from, count));
        double[] heard = [.. moments.Where(static power => power > 1e-7).Order()];
        return heard.Length == 0 ? -99 : 10 * Math.Log10(heard[heard.Length / 2]) - .691;
    }
}
