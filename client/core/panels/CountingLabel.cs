namespace Velmora.Client.Core;

/// <summary>A balance on the screen: when it changes, the label counts there.</summary>
public sealed class CountingLabel(Widget label, Func<int> amount, float seconds = .5f)
{
    readonly NumberLabel label = new(label);
    int from, to;
    float passed = float.MaxValue;

    /// <summary>Seconds for which it doesn't see a change: what comes is still on its way.</summary>
    public float Wait { get; set; }

    int Shown => passed >= seconds ? to : from + (int)Math.Round(((long)to - from) * (double)(passed / seconds));

    /// <summary>Shows it at once, as when its screen opens.</summary>
    public void Jump()
    {
        (to, passed, Wait) = (amount(), seconds, 0);
        label.Show(to);
    }

    /// <returns>whether it has begun to count upwards</returns>
    public bool Update(float time)
    {
        int now = amount();
        if ((Wait -= time) > 0 || now == to && passed >= seconds) return false;
        bool isMore = now > to;
        if (now != to) (from, to, passed) = (Shown, now, 0);
        passed += time;
        label.Show(Shown);
        return isMore;
    }
}
