namespace Velmora.Client.Core;

/// <summary>Shows a balance. When the balance changes, the label counts up or down to it.</summary>
public sealed class CountingLabel(Widget label, Func<int> amount, float seconds = .5f)
{
    readonly NumberLabel numberLabel = new(label);
    int startValue, targetValue;
    float elapsedSeconds = float.MaxValue;

    /// <summary>Seconds before the label starts to count, for example while coins fly to it.</summary>
    public float DelaySeconds { get; set; }

    int ShownValue => elapsedSeconds >= seconds ? targetValue
        : startValue + (int)Math.Round(((long)targetValue - startValue) * (double)(elapsedSeconds / seconds));

    /// <summary>Shows the balance without counting, for example when its screen opens.</summary>
    public void ShowAtOnce()
    {
        targetValue = amount();
        elapsedSeconds = seconds;
        DelaySeconds = 0;
        numberLabel.Show(targetValue);
    }

    /// <returns>true once for each increase, when the label starts to count up</returns>
    public bool Update(float time)
    {
        int balance = amount();
        DelaySeconds -= time;
        if (DelaySeconds > 0 || balance == targetValue && elapsedSeconds >= seconds) return false;
        bool isIncrease = balance > targetValue;
        if (balance != targetValue)
        {
            startValue = ShownValue;
            targetValue = balance;
            elapsedSeconds = 0;
        }
        elapsedSeconds += time;
        numberLabel.Show(ShownValue);
        return isIncrease;
    }
}
