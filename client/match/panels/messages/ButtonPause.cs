namespace Velmora.Client.Match;

/// <summary>Disables buttons for a while after one of them was used. A mask on each shows the remaining time.</summary>
sealed class ButtonPause(float seconds, Widget[] buttons, Widget[] masks)
{
    float left;

    public void Start()
    {
        left = seconds;
        foreach (var button in buttons) button.Enabled = false;
    }

    public void Update(float time)
    {
        if (left <= 0) return;
        left -= time;
        foreach (var mask in masks)
        {
            mask.Visible = left > 0;
            mask.Fill = Math.Max(0, left / seconds);
        }
        if (left > 0) return;
        foreach (var button in buttons) button.Enabled = true;
    }
}
