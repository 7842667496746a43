namespace Velmora.Client.Core;

/// <summary>Lets the player choose a mode on the main menu with two arrows.</summary>
[PartnerApi]
public sealed class ModeSelection : Component
{
    const int LastMode = 3;

    int mode;

    public required Widget ArrowLeft { get; init; }
    public required Widget ArrowRight { get; init; }
    public required Widget Text { get; init; }
    public required IReadOnlyList<string> Names { get; init; }

    /// <summary>
    /// The selected mode. Players can select 0 to 3 with the arrows. The lobby also sets other modes.
    /// </summary>
    public int modeType
    {
        get => mode;
        set { mode = value; Refresh(); }
    }

    protected override void OnCreate()
    {
        ArrowLeft.Clicked += OnArrowLeft;
        ArrowRight.Clicked += OnArrowRight;
    }

    protected override void OnStart() => Refresh();

    public void OnArrowLeft() => Step(-1);
    public void OnArrowRight() => Step(1);

    void Step(int change)
    {
        GUISoundManager.Instance?.PlayModeSelectionSound();
        modeType = Math.Clamp(mode + change, 0, LastMode);
    }

    void Refresh()
    {
        if (mode >= 0 && mode < Names.Count) Text.Text = MenuManager.Localization(Names[mode]);
        ArrowLeft.Enabled = mode != 0;
        ArrowRight.Enabled = mode != LastMode;
    }
}
