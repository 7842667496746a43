namespace Velmora.Client.Core;

/// <summary>Shows a balance. When the balance changes, the label counts up or down to it.</summary>
public sealed class CountingLabel(Widget label, Func<int> amount, float seconds = .5f)
{
    readonly NumberLabel label = new(label);
    int from, to;
    float passed = float.MaxValue;

    /// <summary>Seconds before the label starts to count, for example while coins fly to it.</summary>
    public float Wait { get; set; }

    int Shown => passed >= seconds ? to : from + (int)Math.Round(((long)to - from) * (double)(passed / seconds));

    /// <summary>Shows the balance without counting, for example when its screen opens.</summary>
    public void Jump()
    {
        to = amount();
        passed = seconds;
        Wait = 0;
        label.Show(to);
    }

    /// <returns>whether the label is counting up</returns>
    public bool Update(float time)
    {
        int balance = amount();
        Wait -= time;
        if (Wait > 0 || balance == to && passed >= seconds) return false;
        bool isIncrease = balance > to;
        if (balance != to)
        {
            from = Shown;
            to = balance;
            passed = 0;
        }
        passed += time;
        label.Show(Shown);
        return isIncrease;
    }
}
