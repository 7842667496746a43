namespace Velmora.Client.Match;

/// <summary>
/// The cancel area: a skill that is released over it isn't used. The area is only visible while a skill is held.
/// </summary>
public sealed class SkillCanceller : Component
{
    /// <summary>The buttons whose skills can be cancelled.</summary>
    public readonly List<UniversalButton> associateBtns = [];
    public ButtonState state;
    public bool isAnyFingerDown;

    /// <summary>Updates the area. Called by the controls, because a hidden node isn't updated.</summary>
    public void Refresh()
    {
        isAnyFingerDown = false;
        foreach (var button in associateBtns) isAnyFingerDown |= button.isFingerDown;
        Node.Visible = isAnyFingerDown;
        bool isPressed = state == ButtonState.Pressed;
        ((Widget)Node).Look = isPressed ? "disc_red" : "disc";
        foreach (var button in associateBtns)
            if (button.aimer is Widget aimer) aimer.Look = isPressed ? "cancellerAimerSpace" : "aimerSpace";
    }
}
