namespace Velmora.Client.Match;

public enum ButtonState { Active, Inactive, Pressed }

/// <summary>
/// A button of the match. It can be aimed by dragging, and cancelled by releasing it over the cancel area.
/// </summary>
public class UniversalButton : Component
{
    protected const int NoFinger = -99;

    public bool isAimable, isActive = true, isFingerDown;
    public bool isManualAimOverride;                    // whether the finger has moved since it pressed the button
    public bool canActivateSkill;                       // whether releasing the button casts the skill
    public Node? aimer;                                 // the disc on which the finger aims
    public Node? pointer;                               // the knob that follows the finger on the disc
    public SkillCanceller? skillCanceller;
    public ButtonState state;
    public int fingerId = NoFinger;
    public int btnIndex;                                // passed to the callbacks, such as onPointerDown
    public Vector2 initialFingerPosition, fingerPosition;

    /// <summary>Direction of the aim: x to the right, y up, with a length of at most 1.</summary>
    public Vector2 direction;

    /// <summary>Scale of the button while it is pressed.</summary>
    public float scalePressedMultiplier = 1;

    public Action<int>? onPointerDown, onDrag, onPointerUp, onActivateSkill, onCancelSkill;

    protected Widget Button => (Widget)Node;

    protected override void OnCreate()
    {
        Button.Touched += Touch;
        Button.IsQuiet = true;
        if (isAimable) ShowAimer(false);
        UpdateButtonState();
    }

    protected override void OnDestroy() => Button.Touched -= Touch;

    protected internal void Touch(Touch touch)
    {
        if (CustomLayout.isCustomLayout) return;
        switch (touch.Phase)
        {
            case TouchPhase.Down: OnPointerDown(touch.Id, touch.Position); break;
            case TouchPhase.Move: OnDrag(touch.Id, touch.Position); break;
            // The system has ended the touch, not the player. Therefore nothing is cast.
            case TouchPhase.Cancel when touch.Id == fingerId: Cancel(); break;
            default: OnPointerUp(touch.Id); break;
        }
    }

    /// <summary>
    /// Presses the button, unless it is inactive or held by another finger.
    /// </summary>
    public virtual void OnPointerDown(int id, Vector2 touchPosition)
    {
        if (state != ButtonState.Active) return;
        isFingerDown = true;
        fingerId = id;
        initialFingerPosition = fingerPosition = touchPosition;
        ShowAimer(isAimable);
        if (pointer != null && aimer != null)
            PlaceInAimer(pointer, aimer.Size / 2);
        UpdateSkillCancellerState();
        state = ButtonState.Pressed;
        UpdateColor();
        onPointerDown?.Invoke(btnIndex);
    }

    public virtual void OnDrag(int id, Vector2 touchPosition)
    {
        if (!isAimable || state != ButtonState.Pressed || id != fingerId) return;
        isManualAimOverride = true;
        UpdateAiming(touchPosition);
        UpdateSkillCancellerState();
        onDrag?.Invoke(btnIndex);
    }

    public virtual void OnPointerUp(int id)
    {
        if (!isFingerDown || id != fingerId) return;
        EndPress();
        UpdateSkillCancellerState();
        UpdateButtonState();
        if (canActivateSkill && onActivateSkill != null) onActivateSkill(btnIndex);
        else onCancelSkill?.Invoke(btnIndex);
        onPointerUp?.Invoke(btnIndex);
    }

    /// <summary>Releases the button as if the finger were on the cancel area.</summary>
    public void Cancel()
    {
        if (!isFingerDown) return;
        if (skillCanceller != null) fingerPosition = skillCanceller.Node.Bounds.Middle;
        OnPointerUp(fingerId);
    }

    void EndPress()
    {
        isFingerDown = false;
        fingerId = NoFinger;
        isManualAimOverride = false;
        ShowAimer(false);
    }

    protected virtual void UpdateAiming(Vector2 touchPosition)
    {
        fingerPosition = touchPosition;
        Aim(touchPosition - aimer!.Bounds.Middle, aimer.Bounds.Width / 2, aimer.Bounds.Width / 2);
    }

    /// <summary>
    /// Canvas units per unit of the aimer. Computed from its parent, because the aimer itself isn't laid out while it
    /// is hidden.
    /// </summary>
    protected float AimerScale => aimer!.Parent!.TotalScale * aimer.Zoom;

    /// <summary>Moves the pointer, and sets <see cref="direction"/>.</summary>
    /// <param name="offset">from the middle of the aimer to the finger, in canvas units</param>
    /// <param name="maxDistance">maximum distance of the pointer from the middle</param>
    /// <param name="radius">distance for a direction of length 1</param>
    protected void Aim(Vector2 offset, float maxDistance, float radius)
    {
        if (offset.Length() > maxDistance) offset *= maxDistance / offset.Length();
        if (pointer != null) PlaceInAimer(pointer, aimer!.Size / 2 + offset / AimerScale);
        direction = new Vector2(offset.X, -offset.Y) / radius;
    }

    /// <summary>Places a node of the aimer with its middle at a point.</summary>
    /// <param name="middle">the point, relative to the upper left corner of the aimer</param>
    protected void PlaceInAimer(Node node, Vector2 middle) =>
        node.Position = middle - aimer!.Size * node.Anchor + (node.Pivot - new Vector2(.5f)) * node.Size;

    void ShowAimer(bool isVisible)
    {
        if (aimer != null) aimer.Visible = isVisible;
    }

    /// <summary>
    /// Enables or disables the button. If it is disabled while it is held, it is released without casting or cancelling
    /// anything.
    /// </summary>
    public void SetActiveState(bool isEnabled)
    {
        isActive = isEnabled;
        bool isDropped = isFingerDown && !isEnabled;
        if (isDropped) EndPress();
        UpdateButtonState();
        if (isDropped) onPointerUp?.Invoke(btnIndex);
    }

    public bool GetActiveState() => isActive;

    void UpdateButtonState()
    {
        state = isActive ? ButtonState.Active : ButtonState.Inactive;
        UpdateColor();
    }

    /// <summary>Shows the state by the button's scale. The misleading name was given.</summary>
    void UpdateColor() => Node.Scale = state == ButtonState.Pressed ? scalePressedMultiplier : 1;

    public void SetText(string text)
    {
        if ((Node.FindOrNull("text") ?? Node.FindOrNull("recoveryTxt")) is Widget label && label.Text != text)
            label.Text = text;
    }

    /// <summary>Updates the cancel area, and whether releasing the button casts the skill.</summary>
    void UpdateSkillCancellerState()
    {
        if (skillCanceller == null) return;
        var area = skillCanceller.Node.Bounds;
        bool isOverCancelArea = Vector2.Distance(fingerPosition, area.Middle) < area.Width / 2;
        canActivateSkill = !isOverCancelArea;
        skillCanceller.state = isOverCancelArea ? ButtonState.Pressed : ButtonState.Active;
    }
}
