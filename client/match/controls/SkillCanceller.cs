namespace Velmora.Client.Match;

/// <summary>The field over which a held skill is let go without casting. It shows only while one is held.</summary>
public sealed class SkillCanceller : Component
{
    public readonly List<UniversalButton> associateBtns = [];
    public ButtonState state;
    public bool isAnyFingerDown;

    /// <summary>Called by whoever steers, because a hidden node isn't updated.</summary>
    public void Refresh()
    {
        isAnyFingerDown = false;
        foreach (var button in associateBtns) isAnyFingerDown |= button.isFingerDown;
        Node.Visible = isAnyFingerDown;
        ((Widget)Node).Look = state == ButtonState.Pressed ? "disc_red" : "disc";
        foreach (var button in associateBtns)
            if (button.aimer is Widget aimer) aimer.Look = state == ButtonState.Pressed ? "cancellerAimerSpace" : "aimerSpace";
    }
}
