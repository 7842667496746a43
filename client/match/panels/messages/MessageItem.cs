namespace Velmora.Client.Match;

/// <summary>A line above the battle that disappears after a while.</summary>
sealed class MessageItem : Component
{
    /// <summary>Seconds for which the line is visible.</summary>
    const float VisibleSeconds = 7;

    float secondsLeft;

    public void Show(string text)
    {
        ((Widget)Node).Text = text;
        Node.GetComponent<ContentFitter>()!.Fit();
        Node.Visible = true;
        secondsLeft = VisibleSeconds;
    }

    protected override void OnUpdate(float time)
    {
        secondsLeft -= time;
        if (secondsLeft <= 0) Node.Visible = false;
    }
}
