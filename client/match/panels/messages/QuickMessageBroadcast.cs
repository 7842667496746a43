namespace Velmora.Client.Match;

/// <summary>The banner that shows a signal or quick message beside the sender's portrait.</summary>
sealed class QuickMessageBroadcast : Component
{
    /// <summary>Seconds for which the banner is visible.</summary>
    const float time = 2.5f;

    Widget portrait = null!, messageTxt = null!;
    float secondsLeft;

    protected override void OnCreate()
    {
        portrait = Node.Find<Widget>("portrait");
        messageTxt = Node.Find<Widget>("messageTxt");
    }

    /// <param name="face">the sender's portrait; null if no player has sent the message</param>
    public void Show(string? face, string text)
    {
        portrait.Visible = face != null;
        portrait.Look = face ?? "";
        messageTxt.Text = text;
        Node.Visible = true;
        secondsLeft = time;
    }

    protected override void OnUpdate(float time)
    {
        secondsLeft -= time;
        if (secondsLeft <= 0) Node.Visible = false;
    }
}
