namespace Velmora.Client.Core;

/// <summary>A balance on the screen: when it changes, the label counts there.</summary>
public sealed class CountingLabel(Widget label, Func<int> amount, float seconds = .5f)
{
    readonly NumberLabel label = new(label);
    int from, to;
    float passed = float.MaxValue;

    int Shown => passed >= seconds ? to : from + (int)Math.Round(((long)to - from) * (double)(passed / seconds));

    /// <summary>Shows it at once, as when its screen opens.</summary>
    public void Jump()
    {
        (to, passed) = (amount(), seconds);
        label.Show(to);
    }

    public void Update(float time)
    {
        int now = amount();
        if (now == to && passed >= seconds) return;
        if (now != to) (from, to, passed) = (Shown, now, 0);
        passed += time;
        label.Show(Shown);
    }
}
