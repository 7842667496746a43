namespace Velmora.Client.Match;

/// <summary>Disables buttons for a while after one of them was used. A mask on each shows the remaining time.</summary>
sealed class ButtonPause(float seconds, Widget[] buttons, Widget[] masks)
{
    float secondsLeft;

    public void Start()
    {
        secondsLeft = seconds;
        foreach (var button in buttons) button.Enabled = false;
    }

    public void Update(float time)
    {
        if (secondsLeft <= 0) return;
        secondsLeft -= time;
        foreach (var mask in masks)
        {
            mask.Visible = secondsLeft > 0;
            mask.Fill = Math.Max(0, secondsLeft / seconds);
        }
        if (secondsLeft > 0) return;
        foreach (var button in buttons) button.Enabled = true;
    }
}
