namespace Velmora.Client.Match;

/// <summary>Buttons that have to rest after one of them was used; a mask on each tells how long.</summary>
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
        foreach (var mask in masks) (mask.Visible, mask.Fill) = (left > 0, Math.Max(0, left / seconds));
        if (left > 0) return;
        foreach (var button in buttons) button.Enabled = true;
    }
}
